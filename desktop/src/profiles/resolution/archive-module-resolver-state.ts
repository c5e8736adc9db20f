// While this count is positive, the framework's healing knows that profiles reach the installation through
// the resolve hook, and builds no shared fallback folder for them.
import { once } from '../../contracts/single-run.ts'

const RESOLVER_MARKER = Symbol.for('tovu-plugin-desktop.archive-module-resolver')

export function retainArchiveModuleResolver(): () => void {
  changeCount(1)
  return once(() => changeCount(-1))
}

export async function withArchiveModuleResolver<T>(operation: () => Promise<T>): Promise<T> {
  const release = retainArchiveModuleResolver()
  try {
    return await operation()
  } finally {
    release()
  }
}

function changeCount(change: number): void {
  const stored: unknown = Reflect.get(globalThis, RESOLVER_MARKER)
  const count = (typeof stored === 'number' ? stored : 0) + change
  if (count > 0) Reflect.set(globalThis, RESOLVER_MARKER, count)
  else Reflect.deleteProperty(globalThis, RESOLVER_MARKER)
}
