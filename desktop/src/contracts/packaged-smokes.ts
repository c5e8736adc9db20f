// What the smoke entries of a finished package say to the packaging run that starts them.

export const PACKAGED_RUNTIME_MARKER = 'TOVU_PACKAGED_RUNTIME_OK'
export const HOST_SMOKE_ECHO = 'host-smoke'
