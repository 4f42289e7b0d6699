/** Files of the client's computer, and how those of the browser's get there. */

/** Where a path leads. */
export interface Place {
  /** The nearest folder that exists. */
  folder: string
  /** What the path has beyond it: the name of a file, or nothing. */
  name: string
  folders: string[]
  files: string[]
}

/** A relative path starts at `folder`. */
export const findPlace = async (folder: string, path: string): Promise<Place> =>
  (await fetch(`place${location.search}&${new URLSearchParams({ folder, path })}`)).json()

/** Resolves with their new paths. */
export const upload = (files: Iterable<File>): Promise<string[]> =>
  Promise.all(
    Array.from(files, async file => {
      const url = `upload${location.search}&name=${encodeURIComponent(file.name)}`
      return (await fetch(url, { method: 'POST', body: file })).text()
    }),
  )
