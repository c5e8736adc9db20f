import { type Document, parseDocument } from 'yaml'
import { desktopError } from '../../contracts/errors.ts'

/** Spread over several lines, a quoted text can lose blanks. */
export function printYamlDocument(document: Document): string {
  return document.toString({ lineWidth: 0, doubleQuotedMinMultiLineLength: Number.POSITIVE_INFINITY })
}

/** The document with its comments, or a failure that names it by the description and lists every error. */
export function parseYamlDocument(text: string, description: string): Document {
  const document = parseDocument(text, { prettyErrors: true })
  if (document.errors.length === 0) return document
  throw desktopError(`invalid ${description}: ${document.errors.map((error) => error.message).join('; ')}`)
}
