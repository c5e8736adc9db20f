/**
 * Adds scripts, styles and markup to an HTML page just before its closing head and body tags.
 * `injectRows` picks the rows for each tag, and `markup` turns each one into text; `html` rows go
 * in unchanged.
 */
type Placement = 'head' | 'body'

export type IndexInjection =
  | { kind: 'html'; placement: Placement; html: string }
  | { kind: 'script-src'; placement: Placement; src: string }
  | { kind: 'script'; placement: Placement; text: string }
  | { kind: 'style'; text: string }

/** Keeps inline text from ending its own element. */
function inline(tag: 'script' | 'style', text: string): string {
  // `</script>` becomes `<\/script>`, which means the same inside a JavaScript string.
  return `<${tag}>${text.replace(/<\/(?=script|style)/gi, '<\\/')}</${tag}>`
}

function markup(row: IndexInjection): string {
  switch (row.kind) {
    case 'html':
      return row.html
    case 'script-src':
      return `<script src="${row.src.replaceAll('&', '&amp;').replaceAll('"', '&quot;')}"></script>`
    default:
      return inline(row.kind, row.text)
  }
}

/** Appends the rows, in their order, to the page's head and body. */
export function injectRows(page: string, rows: readonly IndexInjection[]): string {
  // A replacer function, since `$` sequences in a replacement string would be expanded.
  return page.replace(/<\/(head|body)>/g, (endTag, placement) => {
    const placed = rows.filter((row) => (row.kind === 'style' ? 'head' : row.placement) === placement)
    return [...placed.map(markup), endTag].join('\n')
  })
}
