// The stand-in has no native chooser to prefer, so it always browses. Its manifest brings in the panel.
export { apply, inject } from '@tarnel-ai/tovu-host-directory-picker-browse'
