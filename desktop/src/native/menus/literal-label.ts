/** A text as a menu's label. There a single `&` marks an accelerator and is not shown. */
export function literalLabel(text: string): string {
  return text.replaceAll('&', '&&')
}
