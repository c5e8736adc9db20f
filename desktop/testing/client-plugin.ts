/** The files of a plugin whose page half is the given expression, below the folder that holds `modules`. */
export function clientPluginFiles(
  name: string,
  plugin: string,
  modules = 'node_modules',
): Record<string, string> {
  const exports = { '.': './index.js', './client': './client.js', './package.json': './package.json' }
  return {
    [`${modules}/${name}/package.json`]: JSON.stringify({
      name,
      type: 'module',
      exports,
      tovu: { client: { platform: 'web' } },
    }),
    [`${modules}/${name}/index.js`]: 'export function apply() {}',
    [`${modules}/${name}/client.js`]: `__ModuleLoader__.load({ id: '${name}', factory: (require) => (${plugin}) })`,
  }
}
