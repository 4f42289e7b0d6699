/** Menus are written as groups of items; the separators between them follow from that. */
import type { MenuItemConstructorOptions } from 'electron'

/** A group without items leaves no separator behind. */
export function joinMenuGroups(groups: MenuItemConstructorOptions[][]) {
  return groups
    .filter(group => group.length > 0)
    .flatMap((group, index) => (index ? [{ type: 'separator' as const }, ...group] : group))
}
