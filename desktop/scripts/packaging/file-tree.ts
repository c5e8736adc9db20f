import { readdirSync } from 'node:fs'
import { join } from 'node:path'

/** The order enters reports and digests, so it is English whatever the machine's language. */
export const inEnglishOrder = new Intl.Collator('en').compare

/** Every file and link below the folder, by slash-separated paths. No link is followed. */
export function listFiles(root: string): string[] {
  const files: string[] = []
  const folders = ['']
  for (const folder of folders) {
    for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
      if (entry.isDirectory()) folders.push(`${folder}${entry.name}/`)
      else files.push(folder + entry.name)
    }
  }
  return files.sort(inEnglishOrder)
}
