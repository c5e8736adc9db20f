import type { ClientContext, ClientServices } from '@tarnel-ai/tovu-web-frontend/types'

/** The disposer does not wait for the withdrawal, and ignores its failure: the plugin is ending anyway. */
export function provideService<Name extends keyof ClientServices>(
  ctx: ClientContext,
  name: Name,
  service: ClientServices[Name],
): () => void {
  const provided = ctx.reflect.provide(name, service)
  const withdraw = async () => provided()
  return () => void withdraw().catch(() => {})
}
