export { DesktopWebServer, DesktopWebServer as default } from './host/web/server.ts'
