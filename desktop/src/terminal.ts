export { apply, inject, name } from './terminal/plugin.ts'
