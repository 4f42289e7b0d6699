/** Follows a part's relationships to what the page shows beside the text. */
import type { OfficePackage } from '../../package/package'
import { pictureUrl } from '../../page/pictures.page'

export type Part = ReturnType<typeof openPart>

export function openPart(file: OfficePackage, name: string) {
  const relationships = file.relationships(name).catch(() => []) // the page then shows frames in place of pictures
  const pictures = new Map<string, Promise<string | undefined>>()

  /** Nothing for a link to the outside, which is never followed. */
  async function targetOf(id: string | undefined): Promise<string | undefined> {
    const found = (await relationships).find(one => one.id === id)
    return found && !found.isExternal && file.has(found.target) ? found.target : undefined
  }

  return {
    targetOf,

    async xml(id: string | undefined) {
      const target = await targetOf(id)
      return target ? file.xml(target) : undefined
    },

    async picture(id: string | undefined): Promise<string | undefined> {
      const target = await targetOf(id)
      if (!target) return
      if (!pictures.has(target)) pictures.set(target, file.bytes(target).then(pictureUrl))
      return pictures.get(target)
    },
  }
}
