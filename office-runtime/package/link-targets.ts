/** Where the links of a Word file or a presentation lead that showed their address when the file was opened. */
import {
  type LinkedText,
  linksIn,
  ownAfterSave,
  showsAddress,
  targetOf,
} from '../page/link-address'
import type { Relationship } from './package'

export type LinkTargets = ReturnType<typeof createLinkTargets>

export function createLinkTargets() {
  /** The links' own addresses since the last save. A link of an unchanged part has that of the opened file. */
  let saved = new Map<Relationship, string>()

  return {
    /** For when everything is undone. */
    forget() {
      saved = new Map()
    },

    /** Returns what finds the new targets of a changed part by their relationships. */
    startSave() {
      const before = saved
      saved = new Map()
      return (old: LinkedText<string>[], now: LinkedText<string>[], links: Relationship[]) =>
        follow(before, groupLinks(old), groupLinks(now), links)
    },
  }

  function follow(
    before: typeof saved,
    old: ReturnType<typeof groupLinks>,
    now: ReturnType<typeof groupLinks>,
    relationships: Relationship[],
  ) {
    const targets = new Map<string, string>()
    for (const relationship of relationships) {
      const { id, target: opened, isExternal } = relationship
      const [first, ...others] = old.get(id) ?? []
      if (!isExternal || !first || others.length || !showsAddress(first, opened)) continue
      const own = before.get(relationship) ?? opened
      const [link, ...copies] = now.get(id) ?? []
      // Letters that were typed beside unchanged words are no part of the address.
      const isAlone = link && showsAddress({ ...link, before: '', after: '' }, opened)
      if (isAlone && link.words === first.words && !copies.length) continue
      // One that several links share follows none of them.
      const target = link && !copies.length ? targetOf(link, own) : own
      saved.set(relationship, ownAfterSave(target, own))
      if (target !== opened) targets.set(id, target)
    }
    return targets
  }
}

const groupLinks = (texts: LinkedText<string>[]) => Map.groupBy(linksIn(texts), ({ link }) => link)
