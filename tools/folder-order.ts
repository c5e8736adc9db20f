// The product's folders stand in one order, and each imports only those before it.
import { readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { type ESTree, parseSync, Visitor } from 'rolldown/utils'
import { DESKTOP_PACKAGE_NAME } from '../desktop/src/base/identity.ts'
import { sourceFiles, WORKSPACE_ROOT } from './workspace.ts'

/** Its table is the order, so that what a newcomer reads is what is checked. */
const DOCUMENT = 'docs/architecture.md'
const FOLDER_ROW = /^\| `([\w-]+\/|\*\.ts)` +\|/gm

/** How the table names the public entries, which lie in no folder. */
const ENTRIES = '*.ts'
const SHARED_WITH_PAGES = 'contracts/'
/** Other packages, and whatever else lies outside the sources: the linter's business. */
const OUTSIDE = '../'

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
  const targetOf = (path: string, specifier: string) => {
    if (specifier.split('/')[0] === DESKTOP_PACKAGE_NAME) return ENTRIES
    return specifier.startsWith('.') ? folderOf(join(dirname(path), specifier)) : OUTSIDE
  }
  const scripts = sourceFiles(sources).filter((path) => /\.[cm]?[jt]sx?$/.test(path))
  return scripts.flatMap((path) => {
    const [file, from] = [relative(sources, path), folderOf(path)]
    const isTest = /\.test\.|[/\\]fixtures[/\\]/.test(file)
    return importsOf(path).flatMap((specifier) => {
      const to = targetOf(path, specifier)
      const reason = to === OUTSIDE ? undefined : objection(order, from, to, isTest)
      return reason ? { specifier, message: `${file}: ${from} may not import ${to}, ${reason}` } : []
    })
  })
}

/** Static, dynamic and type imports alike. Parsed, since comments and strings can look like one, or hide one. */
function importsOf(path: string): string[] {
  const specifiers: string[] = []
  const add = ({ source }: { source: ESTree.Expression | null }) => {
    if (source?.type === 'Literal') specifiers.push(String(source.value))
    if (source?.type === 'TemplateLiteral') specifiers.push(source.quasis[0]?.value.raw ?? '')
  }
  new Visitor({
    ImportDeclaration: add,
    ImportExpression: add,
    ExportAllDeclaration: add,
    ExportNamedDeclaration: add,
    TSImportType: add,
    TSExternalModuleReference: ({ expression }) => add({ source: expression }),
  }).visit(parseSync(path, readFileSync(path, 'utf8')).program)
  return specifiers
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
