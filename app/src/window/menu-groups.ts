/** Menus are written as groups of entries; the separators between them follow from that. */
import type { MenuItemConstructorOptions } from 'electron'

/** A group without entries leaves no separator behind. */
export function joinMenuGroups(groups: MenuItemConstructorOptions[][]) {
  return groups
    .filter(group => group.length > 0)
    .flatMap((group, index) => (index ? [{ type: 'separator' as const }, ...group] : group))
}
