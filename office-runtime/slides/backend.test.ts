/*
 * Plays the page against the main-process half of the editor. The mocked `runInPage` decides if an
 * agent's call is ever answered, while pieces of the file go directly through `answer`, as the
 * page would send and ask for them.
 */
import { expect, test, vi } from 'vitest'
import { openSlides } from './backend.ts'
import { MAX_PIECE_BYTES } from './model.ts'

const open = (
  length: number,
  runInPage = vi.fn(async (_script: string): Promise<unknown> => undefined),
) => {
  const bytes = new Uint8Array(length).map((_, at) => at % 251)
  return {
    bytes,
    runInPage,
    ...openSlides({ bytes, extension: 'pptx', editable: true, runInPage }),
  }
}

test('a large file goes to the page and comes back in pieces', async () => {
  const { bytes, content, answer, serialize } = open(2.5 * MAX_PIECE_BYTES)
  const { length, start } = content()
  const pieces = [start]
  for (let from = start.length; from < length; from += pieces.at(-1)!.length)
    pieces.push(answer({ from })!)
  // Measures the buffer, not the piece: a mere view of the file would show all 2.5 pieces here.
  expect(Math.max(...pieces.map(piece => piece.buffer.byteLength))).toBe(MAX_PIECE_BYTES)

  const send = (to: number, piece: Uint8Array) => answer({ to, length, piece })
  send(0, pieces[0]!)
  // The failed `serialize` has dropped the partial file, so the first piece must be sent again.
  await expect(serialize()).rejects.toThrow('not whole')
  send(0, pieces[0]!)
  expect(() => send(2 * MAX_PIECE_BYTES, pieces[2]!)).toThrow('missing')
  send(MAX_PIECE_BYTES, pieces[1]!)
  send(2 * MAX_PIECE_BYTES, pieces[2]!)
  expect(Buffer.compare((await serialize()).bytes, bytes)).toBe(0)
})

test('edits of agents count at once, and end with the deck', async () => {
  const { agent, version, dispose, runInPage } = open(1)
  const before = version()
  await agent.read()
  expect(version()).toBe(before)
  // This answer never comes, so only `dispose` can end the edit.
  runInPage.mockReturnValue(new Promise(() => {}))
  const editing = agent.applyTxn({ ops: [] }, [])
  expect(version()).not.toBe(before)
  dispose()
  await expect(editing).rejects.toThrow('closed')
})
