// The product's folders stand in one order, and each imports only those before it.
import { readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { sourceFiles, WORKSPACE_ROOT } from './workspace.ts'

/** Its table is the order, so that what a newcomer reads is what is checked. */
const DOCUMENT = 'docs/architecture.md'
const FOLDER_ROW = /^\| `([\w-]+\/|\*\.ts)` +\|/gm

/** How the table names the public entries, which lie in no folder. */
const ENTRIES = '*.ts'
const SHARED_WITH_PAGES = 'contracts/'

/** Static, dynamic and type imports alike. */
const RELATIVE_IMPORT = /\b(?:from|import)\s*\(?\s*['"](\.\.?\/[^'"]*)['"]/g

export interface OrderBreach {
  readonly specifier: string
  readonly message: string
}

/** The imports below a `src` folder that go against the order. */
export function folderOrderBreaches(sources: string): OrderBreach[] {
  const order = readOrder()
  const folderOf = (path: string) => {
    const [first, ...rest] = relative(sources, path).split(sep)
    return rest.length > 0 ? `${first}/` : ENTRIES
  }
  const scripts = sourceFiles(sources).filter((path) => /\.(tsx?|m?js)$/.test(path))
  return scripts.flatMap((path) =>
    [...readFileSync(path, 'utf8').matchAll(RELATIVE_IMPORT)].flatMap(([, specifier = '']) => {
      const [from, to] = [folderOf(path), folderOf(join(dirname(path), specifier))]
      // What lies outside the sources is the linter's business.
      const reason =
        to === '../' ? undefined : objection(order, from, to, /\.test\.|[/\\]fixtures[/\\]/.test(path))
      if (!reason) return []
      return { specifier, message: `${relative(sources, path)}: ${from} may not import ${to}, ${reason}` }
    }),
  )
}

function readOrder(): string[] {
  const text = readFileSync(join(WORKSPACE_ROOT, DOCUMENT), 'utf8')
  return [...text.matchAll(FOLDER_ROW)].map(([, folder = '']) => folder)
}

function objection(order: string[], from: string, to: string, isTest: boolean): string | undefined {
  const unlisted = [from, to].find((folder) => !order.includes(folder))
  if (unlisted) return `since ${unlisted} has no place in the order of ${DOCUMENT}`
  // A test may load a plugin by its entry, as a Host does.
  if (isTest && to === ENTRIES) return undefined
  if (order.indexOf(to) > order.indexOf(from)) return `which comes after it in ${DOCUMENT}`
  // The pages stand last, so that nothing else imports them; but a page has no Node.
  const isPage = (folder: string) => order.indexOf(folder) > order.indexOf(ENTRIES)
  if (!isTest && isPage(from) && !isPage(to) && to !== SHARED_WITH_PAGES)
    return 'which does not run in a page'
  return undefined
}
