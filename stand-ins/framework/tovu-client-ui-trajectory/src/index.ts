/** Exists so that a composition can switch the row off. The stand-in draws no timeline. */
export function apply(): void {}
