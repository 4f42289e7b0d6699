/** Follows a part's relationships to what the page shows beside the text. */
import type { OfficePackage } from '../../package/package'
import type { Bytes } from '../../package/zip'
import { pictureUrl } from '../../page/pictures.page'
import type { PastedPicture } from '../model'

export type Part = ReturnType<typeof openPart>

export function openPart(
  file: OfficePackage,
  name: string,
  pasted?: ReadonlyMap<string | undefined, PastedPicture>,
) {
  const relationships = file.relationships(name).catch(() => []) // the page then shows frames in place of pictures
  const pictures = new Map<string, Promise<string | undefined>>()
  /** By their URLs, which can't be read within a copy. */
  const shown = new Map<string, Bytes>()

  /** Nothing for a link to the outside, which is never followed. */
  async function targetOf(id: string | undefined): Promise<string | undefined> {
    const found = (await relationships).find(one => one.id === id)
    return found && !found.isExternal && file.has(found.target) ? found.target : undefined
  }

  function show(bytes: Bytes): string | undefined {
    const url = pictureUrl(bytes)
    if (url) shown.set(url, bytes)
    return url
  }

  return {
    targetOf,
    contentOf: (url: string) => shown.get(url),

    async xml(id: string | undefined) {
      const target = await targetOf(id)
      return target ? file.xml(target) : undefined
    },

    async picture(id: string | undefined): Promise<string | undefined> {
      const own = pasted?.get(id)
      if (own) return show(own.bytes)
      const target = await targetOf(id)
      if (!target) return
      if (!pictures.has(target)) pictures.set(target, file.bytes(target).then(show))
      return pictures.get(target)
    },
  }
}
