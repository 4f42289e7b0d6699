/** Joins groups of menu items, with a separator between them. */
import type { MenuItemConstructorOptions } from 'electron'

/** An empty group gets no separator. */
export function joinMenuGroups(groups: MenuItemConstructorOptions[][]) {
  return groups
    .filter(group => group.length > 0)
    .flatMap((group, index) => (index ? [{ type: 'separator' as const }, ...group] : group))
}
