const TOKEN_BLOCK = /\.css-var-\w+\s*\{([^}]*)\}/g
const TOKEN = /(--ant-[A-Za-z0-9-]+)\s*:\s*[^;}]*/g

/** The kit's design tokens, which its sheet scopes to classes that only its style runtime attaches. */
export function liftRootTokens(styles: string, fileName: string): string[] {
  const blocks = [...styles.matchAll(TOKEN_BLOCK)]
  if (blocks.length === 0) throw new Error(`shell-vendor: no css-var token blocks found in ${fileName}`)
  const declarations = blocks.flatMap(([, body = '']) => [...body.matchAll(TOKEN)])
  // A repeated token keeps its first place and takes its last value.
  return [...new Map(declarations.map(([text, name]) => [name, text.trim()])).values()]
}

export function rootTokenBlock(tokens: readonly string[]): string {
  const lines = tokens.map((token) => `  ${token};`).join('\n')
  return `\n/* Generated: the kit's design tokens, lifted to the document root. */\n:root {\n${lines}\n}\n`
}
