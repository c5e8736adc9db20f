export { apply, inject, name } from './diagnostics/plugin.ts'
