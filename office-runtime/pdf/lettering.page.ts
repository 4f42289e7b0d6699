/** How the text of notes and fields is set, the same on the screen and in the file. Lengths are in points. */
import { lazy } from '../../app/src/lib/lazy'

/** A note with another author can have a look that the editor can't write, and stays as it is. */
export const NOTE = { author: 'Orvodesk', size: 12, color: [26, 63, 168] }
export const LINE_HEIGHT = 1.35
export const FONTS = 'Helvetica, Arial, "PingFang SC", "Microsoft YaHei", sans-serif'
const MEASURING_SIZE = 100

const measuring = lazy(() => {
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  context.font = `${MEASURING_SIZE}px ${FONTS}`
  return context
})

export const widthOf = (text: string, size: number) =>
  (measuring().measureText(text).width * size) / MEASURING_SIZE

/** Breaks at spaces and between East Asian characters, and within a word only when it fills a line. */
export function wrapLines(text: string, size: number, width: number): string[] {
  const fits = (line: string) => widthOf(line.trimEnd(), size) <= width
  return text.split(/\r\n?|\n/).flatMap(paragraph => {
    const words = paragraph.match(/(?:[!-\u2e7f]+|.)[，。、；：！？）”]*\s*/gu) ?? []
    const lines = ['']
    for (const piece of words.flatMap(word => (fits(word) ? word : [...word]))) {
      const last = lines.length - 1
      if (!lines[last] || fits(lines[last] + piece)) lines[last] += piece
      else lines.push(piece)
    }
    return lines.map(line => line.trimEnd())
  })
}
