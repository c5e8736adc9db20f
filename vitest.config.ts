import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('desktop/src/native-ui', import.meta.url)) } },
  test: {
    include: ['{desktop,e2e,stand-ins,tools}/**/*.test.{ts,tsx}'],
    exclude: ['**/node_modules/**', '**/lib/**', '**/dist/**'],
    globalSetup: 'tools/build-for-tests.ts',
    setupFiles: ['desktop/testing/private-home.ts'],
    // Many tests start whole applications, each with a browser of its own.
    maxWorkers: 4,
    testTimeout: 120_000,
    hookTimeout: 120_000,
    // Built code is loaded by Node itself, so that a test and a plugin share one instance of it.
    server: { deps: { external: [/\/stand-ins\/framework\/[^/]+\/lib\//, /\/desktop\/lib\//] } },
  },
})
