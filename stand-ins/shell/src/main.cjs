// The cache also holds the stripped TypeScript, so only the first start pays for stripping it.
require('node:module').enableCompileCache()
import('./start.ts').then(({ start }) => start())
