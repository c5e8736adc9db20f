import { type ReleaseStorage, startReleaseStorage } from 'stand-in-services/release-storage'
import { onTestFinished, vi } from 'vitest'

/** An empty release storage, which this process and its children read until the test ends. */
export async function useReleaseStorage(): Promise<ReleaseStorage> {
  const storage = await startReleaseStorage()
  for (const [name, value] of Object.entries(storage.environment)) vi.stubEnv(name, value)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    return storage.close()
  })
  return storage
}
