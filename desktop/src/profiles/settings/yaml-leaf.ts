// Sets one leaf by editing a YAML text, so that every other byte stays. The parsed document says where to
// edit, and parsing the result proves that nothing else changed.
import { isDeepStrictEqual } from 'node:util'
import { isMap, isNode, isScalar, type Pair, parseDocument } from 'yaml'
import { attempt } from '../../contracts/attempt.ts'
import { isRecord } from '../../contracts/records.ts'
import { withChanges, yamlValue } from './document.ts'

/** The colon and all after it on a header line that can take a block: nothing, or the `{}` of a reset. */
const BLOCK_HEADER = /^[ \t]*:[ \t]*(\{[ \t]*\})?[ \t]*(#.*)?(?=\r?\n|$)/

export interface SettingsLeaf {
  readonly namespace: string
  readonly field: string
  readonly value: string
}

/** What the text stores for the leaf; nothing when it is absent or the text is no settings document. */
export function readYamlLeaf(text: string, { namespace, field }: SettingsLeaf): unknown {
  const section = parseRoot(text)?.[namespace]
  return isRecord(section) ? section[field] : undefined
}

/** The text with the leaf set; nothing when it has a form that cannot be extended safely. */
export function withYamlLeaf(text: string, leaf: SettingsLeaf): string | undefined {
  const root = parseRoot(text)
  const edited = root && edit(text, leaf)
  if (!root || !edited) return undefined
  const expected = withChanges(root, { [leaf.namespace]: { [leaf.field]: leaf.value } })
  return isDeepStrictEqual(parseRoot(edited), expected) ? edited : undefined
}

function parseRoot(text: string): Record<string, unknown> | undefined {
  const root = attempt(() => yamlValue(text))
  return isRecord(root) ? root : undefined
}

function edit(text: string, { namespace, field, value }: SettingsLeaf): string | undefined {
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n'
  const fieldLine = (indent = 2) => `${' '.repeat(indent)}${field}: ${value}${lineEnd}`
  const root = parseDocument(text).contents
  const section = findPair(root, namespace)
  if (!section) {
    const isEmptyMap = isMap(root) && root.items.length === 0
    const kept = (isEmptyMap ? replaceNode(text, root, '') : text).replace(/(\r?\n)+$/, '')
    return `${kept}${kept && lineEnd}${namespace}:${lineEnd}${fieldLine()}`
  }

  const stored = findPair(section.value, field)
  if (stored) return replaceNode(text, stored.value, value)

  const keyEnd = rangeOf(section.key).end
  const [header, emptyMap, comment] = BLOCK_HEADER.exec(text.slice(keyEnd)) ?? []
  if (!header) return undefined
  const [before, after] = [text.slice(0, keyEnd), text.slice(keyEnd + header.length)]
  if (emptyMap) return `${before}:${comment ? ` ${comment}` : ''}${lineEnd}${fieldLine()}${after}`
  const firstKey = isMap(section.value) ? section.value.items[0]?.key : undefined
  const indent = firstKey ? columnOf(text, rangeOf(firstKey).start) : undefined
  return `${before}${header}${lineEnd}${fieldLine(indent)}${after.replace(/^\r?\n/, '')}`
}

function findPair(map: unknown, key: string): Pair | undefined {
  return isMap(map) ? map.items.find((pair) => isScalar(pair.key) && pair.key.value === key) : undefined
}

function replaceNode(text: string, node: unknown, replacement: string): string {
  const { start, end } = rangeOf(node)
  // An empty value sits right against its colon or its comment.
  const before = text.slice(0, start).replace(/:[ \t]*$/, ': ')
  return before + replacement + text.slice(end).replace(/^#/, ' #')
}

function rangeOf(node: unknown): { start: number; end: number } {
  const [start, end] = (isNode(node) && node.range) || [0, 0]
  return { start, end }
}

function columnOf(text: string, offset: number): number {
  return offset - text.lastIndexOf('\n', offset) - 1
}
