export { officialUserToken } from './user-token.ts'
