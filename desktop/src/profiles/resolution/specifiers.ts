import { isBuiltin } from 'node:module'

/** The package that an import specifier asks for; none for paths, `#` imports and URLs of any scheme. */
export function packageNameFromSpecifier(specifier: string): string | undefined {
  if (/^[./#]/.test(specifier) || URL.canParse(specifier)) return undefined
  return /^(?:@[^/]*\/[^/]+|[^@/][^/]*)/.exec(specifier)?.[0]
}

/** Like `packageNameFromSpecifier`, but only for a request that another anchor could answer. */
export function resolvablePackageName(specifier: string): string | undefined {
  return isBuiltin(specifier) || specifier.startsWith('\\') ? undefined : packageNameFromSpecifier(specifier)
}
