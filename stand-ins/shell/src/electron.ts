// What `import ... from 'electron'` gives the main process.
import * as electron from './api/index.ts'

export * from './api/index.ts'
export default electron
