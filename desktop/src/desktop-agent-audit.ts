export * from './account/audit/plugin.ts'
