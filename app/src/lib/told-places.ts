/**
 * Remembers which places of an open document somebody, such as an agent, was told of. They move along with each change, as
 * comments do. So it is noticed when something else has come to a place, even if it reads the same.
 */

/** The oldest are forgotten first. */
const MAX_PLACES = 1000

interface Told<Place> {
  /** The place as it was told. */
  key: string
  /** Where it is now, unless a change has taken it away. */
  now?: Place
}

export type ToldPlaces<Place, State> = ReturnType<typeof createToldPlaces<Place, State>>

/** A place is plain data that always has the same keys in the same order. */
export function createToldPlaces<Place, State>(
  isSame: (one: State, other: State) => boolean,
  maxStates = () => 100,
) {
  const told = new Map<string, Told<Place>>()
  /** The states of the document before the changes that took a place away, and where all places were. */
  const states: { state: State; places: Map<Told<Place>, Place | undefined> }[] = []

  return {
    tell(place: Place) {
      const key = JSON.stringify(place)
      const known = told.get(key)
      told.delete(key)
      // One that is still there stays the same, so that an undo also brings it back.
      told.set(key, known && JSON.stringify(known.now) === key ? known : { key, now: place })
      if (told.size > MAX_PLACES) told.delete(told.keys().next().value!)
    },

    /** False for a place that nobody was told of. */
    hasLeft(place: Place): boolean {
      const key = JSON.stringify(place)
      const known = told.get(key)
      return !!known && JSON.stringify(known.now) !== key
    },

    /**
     * `move` says where a place is after the change, or nothing if the change has taken it away. `isUndoneAtOnce`: an undo
     * of this change will come as a larger one, which takes away what lies between its parts.
     */
    follow(before: State, move: (place: Place) => Place | undefined, isUndoneAtOnce = false) {
      const places = new Map(Array.from(told.values(), one => [one, one.now]))
      let isAnyGone = false
      for (const one of places.keys()) {
        if (!one.now) continue
        one.now = move(one.now)
        isAnyGone ||= !one.now
      }
      if (isAnyGone || isUndoneAtOnce) states.push({ state: before, places })
      states.splice(0, Math.max(0, states.length - maxStates()))
    },

    /** An undo or redo also brings back the places that a change had taken away. */
    returnTo(present: State) {
      for (const { places } of states.filter(({ state }) => isSame(state, present)).reverse())
        for (const [one, place] of places) {
          one.now = place
          // Somebody was told of the same place again, but of what isn't there any more.
          const later = told.get(one.key)
          if (place && later && !later.now) told.set(one.key, one)
        }
    },
  }
}
