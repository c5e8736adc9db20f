export * from './extensions/image/config.ts'
export * from './extensions/image/generate.ts'
export * from './extensions/image/plugin.ts'
export * from './extensions/image/tool.ts'
