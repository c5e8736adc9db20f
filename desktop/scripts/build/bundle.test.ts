/*
 * Bundles a two-file plugin in a temporary folder, then runs the result as a classic script in a
 * bare context that holds nothing but a stub loader. The stub calls the factory at once and
 * records its exports under the plugin's id.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import { bundle, clientBundle, isPackageImport } from './bundle.ts'

test('a client bundle registers with the page loader and carries its styles as text', async () => {
  const cwd = temporaryFolder({
    'index.ts': `export { default as css } from './a.scss'; export { version } from 'react'
      export const mode = process.env.NODE_ENV`,
    'a.scss': '.a { .b { color: red } }',
  })
  await bundle(clientBundle(cwd, 'plugin', 'index.ts', isPackageImport))

  const loaded: Record<string, unknown> = {}
  // This `require` answers any id with the same object, so `version: 'shared'` shows that react
  // was left external.
  const load = ({ id, factory }: { id: string; factory(require: () => unknown): object }) => {
    loaded[id] = { ...factory(() => ({ version: 'shared' })) }
  }
  runInNewContext(readFileSync(join(cwd, 'lib/client.js'), 'utf8'), {
    window: { __ModuleLoader__: { load } },
  })
  expect(loaded).toEqual({ plugin: { css: '.a .b{color:red}', version: 'shared', mode: 'production' } })
})
