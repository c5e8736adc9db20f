export { apply, inject, name } from './profiles/service/tray-menu.ts'
