// The settings document as the launcher edits it: a few leaves change, everything else survives. No lock
// is taken, since no Host runs yet and one that a crashed Host left behind must not block the start.
import { mkdirSync, statSync } from 'node:fs'
import { dirname, extname, resolve } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { type Document, isAlias, isMap, parseDocument, type Scalar, visit } from 'yaml'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { examine, PRIVATE_DIRECTORY_MODE, readStateFile, type StateFileFault } from '../../base/state-file.ts'
import { attempt, attemptJson } from '../../contracts/attempt.ts'
import { desktopError, desktopTypeError } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import { printYamlDocument } from '../composition/yaml-document.ts'
import { writeAtomically } from '../state/atomic-write.ts'

export const MAX_SETTINGS_DOCUMENT_BYTES = 4 * 1024 * 1024

const FAULTS: Partial<Record<StateFileFault, string>> = {
  'too-large': `exceeds ${MAX_SETTINGS_DOCUMENT_BYTES} bytes`,
  changed: 'changed while it was being opened',
  'not-utf8': 'must contain valid UTF-8',
}

/** New leaf values by namespace. */
export type SettingsChanges = Readonly<Record<string, object>>

export interface SettingsDocument {
  readonly root: Readonly<Record<string, unknown>>
  save(changes: SettingsChanges): Promise<void>
}

interface ParsedDocument {
  readonly root: Record<string, unknown>
  print(changes: SettingsChanges): string
}

export function invalidDocument(problem: string): Error {
  return desktopError(`invalid Setup Wizard settings document: ${problem}`)
}

export function resolveDocumentPath(path: string): string {
  assertAbsolutePath(path, 'Setup Wizard settings document', desktopTypeError)
  if (['.yaml', '.yml', '.json'].includes(extname(path).toLowerCase())) return resolve(path)
  throw desktopTypeError('Setup Wizard settings document must use .yaml, .yml, or .json')
}

export function isJsonDocument(path: string): boolean {
  return extname(path).toLowerCase() === '.json'
}

/** An absent document is an empty one. */
export function loadSettingsDocument(documentPath: string): SettingsDocument {
  const path = resolveDocumentPath(documentPath)
  const text = readStateFile(path, {
    maxBytes: MAX_SETTINGS_DOCUMENT_BYTES,
    refuse: (fault) => invalidDocument(`document ${FAULTS[fault] ?? 'must be a regular file'}`),
  })
  const { root, print } = isJsonDocument(path) ? parseJson(text ?? '{}') : parseYaml(text ?? '')
  return {
    root,
    async save(changes) {
      const folder = dirname(path)
      if (!examine(folder)) mkdirSync(folder, { recursive: true, mode: PRIVATE_DIRECTORY_MODE })
      // A home that was moved to another disk has left a link behind.
      if (!statSync(folder).isDirectory()) throw invalidDocument('document parent must be a directory')
      await writeAtomically(path, print(changes))
    },
  }
}

/** Existing keys keep their place; new ones follow. */
export function withChanges(
  root: Record<string, unknown>,
  changes: SettingsChanges,
): Record<string, unknown> {
  const next = { ...root }
  for (const [namespace, leaves] of Object.entries(changes)) {
    const section = root[namespace]
    next[namespace] = { ...(isRecord(section) && section), ...leaves }
  }
  return next
}

export function printJson(root: Record<string, unknown>): string {
  return `${JSON.stringify(root, null, 2)}\n`
}

function parseJson(text: string): ParsedDocument {
  const value = attemptJson(text.replace(/^\uFEFF/, ''))
  if (value === undefined) throw invalidDocument('JSON could not be parsed')
  const root = asRoot(value)
  return { root, print: (changes) => printJson(withChanges(root, changes)) }
}

function parseYaml(text: string): ParsedDocument {
  const root = asRoot(yamlValue(text))
  return {
    root,
    print(changes) {
      const printed = attempt(() => printYaml(parseExactly(text), changes)) ?? ''
      // An anchor on a section or a leaf carries a change to every alias of it.
      const readBack = attempt(() => yamlValue(printed))
      if (isDeepStrictEqual(readBack, withChanges(root, changes))) return printed
      throw invalidDocument('YAML cannot be updated without changing other settings')
    },
  }
}

let lastRead: { readonly text: string; readonly value: unknown } | undefined

/**
 * What the settings document's text stands for, to be read only: whoever asks next for the same text gets the
 * same value. A start asks many times, and one parse of a large document can take seconds.
 */
export function yamlValue(text: string): unknown {
  if (lastRead?.text !== text) lastRead = { text, value: parseExactly(text).toJS() ?? {} }
  return lastRead.value
}

function parseExactly(text: string): Document {
  // Long integers would be rounded on their way through a number. A pretty error would quote the
  // offending line, which may hold a key, into the log.
  const document = parseDocument(text, { intAsBigInt: true, prettyErrors: false })
  if (document.errors.length === 0) return document
  const problems = document.errors.map((error) => error.message).join('; ')
  throw invalidDocument(`YAML could not be parsed: ${problems}`)
}

function printYaml(document: Document, changes: SettingsChanges): string {
  visit(document, { Scalar: (_key, node) => keepValue(node) })
  if (!isMap(document.contents)) {
    // The comments of an empty document hang on its null.
    const { commentBefore, comment } = document.contents ?? {}
    document.contents = Object.assign(document.createNode({}), { commentBefore, comment })
  }
  unfoldIfEmpty(document.contents)
  for (const [namespace, leaves] of Object.entries(changes)) {
    const section = document.get(namespace)
    // Writing through an alias would change the section that it names.
    if (isAlias(section)) document.set(namespace, document.createNode(section.toJS(document)))
    // Left to `setIn`, a new section of a YAML 1.1 document would be an `!!omap`.
    if (section === undefined) document.set(namespace, document.createNode({}))
    unfoldIfEmpty(section)
    for (const [key, value] of Object.entries(leaves)) document.setIn([namespace, key], value)
  }
  return printYamlDocument(document)
}

/** Picks a form in which the printer does not change the value. */
function keepValue(node: Scalar): void {
  // `1.` would become an integer.
  if (typeof node.value === 'number') node.minFractionDigits ??= 1
  // An empty text would become the comment beside it, and a folded one with indented lines gain or lose some.
  if (node.type?.startsWith('BLOCK') && !node.value) node.type = 'QUOTE_DOUBLE'
  if (node.type === 'BLOCK_FOLDED' && /^[ \t]/m.test(String(node.value))) node.type = 'BLOCK_LITERAL'
}

/** A settings reset leaves `{}`, which would otherwise grow into one long line. */
function unfoldIfEmpty(node: unknown): void {
  if (isMap(node) && node.items.length === 0) node.flow = false
}

function asRoot(value: unknown): Record<string, unknown> {
  if (isRecord(value)) return value
  throw invalidDocument('root must be a map of namespace sections')
}
