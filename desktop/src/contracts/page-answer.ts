/** The address to which a local page navigates to give its window an answer. */
export function pageAnswerAddress(
  scheme: `${string}:`,
  { action, ...parameters }: Readonly<Record<string, string>> & { readonly action: string },
): string {
  const query = new URLSearchParams(parameters).toString()
  return `${scheme}//${action}${query && `?${query}`}`
}
