import { dirname, resolve } from 'node:path'
import type { Plugin } from 'rolldown'

const SUFFIX = '.inline.js'

/**
 * Makes `import text from './x.scss'` yield the compiled text. The virtual id keeps the file away from the
 * bundler's own style pipeline, which would extract a style sheet that no page loads.
 */
export function inlineStyles(): Plugin {
  return {
    name: 'inline-styles',
    resolveId(specifier, importer) {
      if (!importer || !specifier.endsWith('.scss')) return null
      return `\0${resolve(dirname(importer), specifier)}${SUFFIX}`
    },
    async load(id) {
      if (!id.startsWith('\0') || !id.endsWith(`.scss${SUFFIX}`)) return null
      const { compile } = await import('sass')
      // In a style element, a byte order mark would become part of the first selector.
      const { css } = compile(id.slice(1, -SUFFIX.length), { style: 'compressed', charset: false })
      return `export default ${JSON.stringify(css)}`
    },
  }
}
