// Whatever a failure sentence quotes reaches the model, the session log and the audit.
import type { ResolvedImageToolConfig } from './config.ts'

export const DEFAULT_MAX_ERROR_CHARS = 600

export type Redact = (text: string) => string

/** Hides the key and the root's access token, which network errors and relay pages like to repeat. */
export function relaySecretsRedactor({ endpoint, apiKey }: ResolvedImageToolConfig): Redact {
  const token = /[^/]\/([^/]+)\/v1beta\b/.exec(endpoint)?.[1]
  const secrets = token ? [apiKey, token] : [apiKey]
  return (text) => secrets.reduce((result, secret) => result.replaceAll(secret, '****'), text)
}

/** A whole error page never reaches the model. Redact first: the cut could leave half a secret. */
export function cutRelayText(text: string): string {
  const collapsed = text.replace(/\s+/g, ' ').trim()
  return collapsed.length > DEFAULT_MAX_ERROR_CHARS
    ? `${collapsed.slice(0, DEFAULT_MAX_ERROR_CHARS)}…`
    : collapsed
}
