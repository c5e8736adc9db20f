import { release } from 'node:os'

/** The third number of a Windows release text such as "10.0.22621.4317". */
export function windowsBuildNumber(releaseText = release()): number | undefined {
  const build = Number(/^\d+\.\d+\.(\d+)(?:\.|$)/.exec(releaseText)?.[1])
  return Number.isSafeInteger(build) ? build : undefined
}
