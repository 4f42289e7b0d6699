/**
 * Remembers which places of an open document somebody, such as an agent, was told of. They move along with each change, as
 * comments do. So it is noticed when something else has come to a place, even if it reads the same.
 */

/** The oldest are forgotten first. */
const MAX_PLACES = 1000
/** A state can be a copy of the whole document. */
const MAX_STATES = 10

interface Told<Place> {
  /** Where it is now, unless a change has taken it away. */
  now?: Place
}

export type ToldPlaces<Place, State> = ReturnType<typeof createToldPlaces<Place, State>>

/** A place is plain data that always has the same keys in the same order. */
export function createToldPlaces<Place, State>(isSame: (one: State, other: State) => boolean) {
  const told = new Map<string, Told<Place>>()
  /** The states of the document before the changes that took a place away, and where all places were. */
  const states: { state: State; places: Map<Told<Place>, Place | undefined> }[] = []

  return {
    tell(place: Place) {
      const key = JSON.stringify(place)
      told.delete(key)
      told.set(key, { now: place })
      if (told.size > MAX_PLACES) told.delete(told.keys().next().value!)
    },

    /** False for a place that nobody was told of. */
    hasLeft(place: Place): boolean {
      const key = JSON.stringify(place)
      const known = told.get(key)
      return !!known && JSON.stringify(known.now) !== key
    },

    /** `move` says where a place is after the change, or nothing if the change has taken it away. */
    follow(before: State, move: (place: Place) => Place | undefined) {
      const places = new Map(Array.from(told.values(), one => [one, one.now]))
      let isAnyGone = false
      for (const one of places.keys()) {
        if (!one.now) continue
        one.now = move(one.now)
        isAnyGone ||= !one.now
      }
      if (isAnyGone) states.push({ state: before, places })
      if (states.length > MAX_STATES) states.shift()
    },

    /** An undo or redo also brings back the places that a change had taken away. */
    returnTo(present: State) {
      for (const { places } of states.filter(({ state }) => isSame(state, present)).reverse())
        for (const [one, place] of places) one.now = place
    },
  }
}
