/**
 * Emitted in a Host as soon as it is asked to end, before any plugin is disposed. The process may be gone at
 * any moment afterwards, so a listener saves what it must before it returns. It may come more than once.
 */
export const HOST_STOPPING_EVENT = 'desktop/stopping'
