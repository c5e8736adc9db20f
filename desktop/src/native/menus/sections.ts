import type { MenuItemConstructorOptions } from 'electron'

/** Joins the sections that have entries, with a separator between each two. */
export function separated(
  sections: readonly (readonly MenuItemConstructorOptions[])[],
): MenuItemConstructorOptions[] {
  return sections
    .filter((section) => section.length > 0)
    .flatMap((section, index) => (index === 0 ? section : [{ type: 'separator' }, ...section]))
}
