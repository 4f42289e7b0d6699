/** For runs by chance: `CHANCE_SEED` repeats a run, and `CHANCE_STEPS=200` makes a long one. */

export const seed = Number(process.env.CHANCE_SEED) || Math.floor(Math.random() * 2 ** 31)
export const stepsOr = (usual: number) => Number(process.env.CHANCE_STEPS) || usual

/** Returns random numbers below 1, the same ones for the same seed. */
export function createChance(state: number) {
  return () => {
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
}
