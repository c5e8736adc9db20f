export { apply, Config, inject, name } from './updates/plugin.ts'
