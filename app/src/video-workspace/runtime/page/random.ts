/**
 * The film's random numbers. Each page that draws the film gets the same ones, or what it places by them would jump about
 * between the browsers of an export, and lie elsewhere in the editor.
 */
let state = 0

/** The generator "Mulberry32". */
Math.random = () => {
  state = (state + 0x6d2b79f5) | 0
  let mixed = Math.imul(state ^ (state >>> 15), state | 1)
  mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
}

export function beginRandom(sceneId: string) {
  state = 0
  for (const letter of sceneId) state = Math.imul(state, 31) + letter.codePointAt(0)!
}
