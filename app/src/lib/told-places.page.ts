/**
 * Remembers which places of an open document somebody, such as an agent, was told of. They move along with each change, as
 * comments do. So it is noticed when something else has come to a place, even if it reads the same.
 */
import { wasLoadedAgain } from './page-load.page'

/** The oldest are forgotten first. */
const MAX_PLACES = 1000

interface Where<Place> {
  place: Place
  /** A change has taken it away, and it would be there. */
  isGone: boolean
}

interface Told<Place> {
  /** No page gives the same one twice, nor does the page of another opening. */
  id: string
  /** The place as it was told. */
  place: Place
  now: Where<Place>
}

export type ToldPlaces<Place, State> = ReturnType<typeof createToldPlaces<Place, State>>

/** A place is plain data that always has the same keys in the same order. */
export function createToldPlaces<Place, State>(
  isSame: (one: State, other: State) => boolean,
  maxStates = () => 100,
) {
  const told = new Map<string, Told<Place>>()
  /** The states of the document before the changes that took a place away, and where all places were. */
  const states: { state: State; places: Map<Told<Place>, Where<Place>> }[] = []
  let count = 0

  return {
    /** Returns an id, which stays the same as long as the place is where it was told. */
    tell(place: Place): string {
      const key = JSON.stringify(place)
      const known = told.get(key)
      told.delete(key)
      const id = `${performance.timeOrigin}/${++count}`
      // One that is still there stays the same, so that an undo also brings it back.
      const one = known && isInPlace(known) ? known : { id, place, now: { place, isGone: false } }
      told.set(key, one)
      if (told.size > MAX_PLACES) told.delete(told.keys().next().value!)
      return one.id
    },

    isKnown(place: Place): boolean {
      const known = told.get(JSON.stringify(place))
      return !!known && isInPlace(known)
    },

    /**
     * Whether something else is there now than what was told, if `id` is given at that time. Of a place that nobody was told
     * of only its content can show this, unless the page was loaded again: then it may have been told before.
     */
    hasLeft(place: Place, id?: string): boolean {
      const known = told.get(JSON.stringify(place))
      if (!known) return wasLoadedAgain()
      return !isInPlace(known) || (id !== undefined && id !== known.id)
    },

    /** Where the last told of these places is now, or would be. */
    findLast(isWanted: (told: Place) => boolean): Place | undefined {
      return [...told.values()].findLast(({ place }) => isWanted(place))?.now.place
    },

    /** `isUndoneAtOnce`: an undo of this change will come as a larger one, which takes away what lies between its parts. */
    follow(before: State, move: (place: Place) => Where<Place>, isUndoneAtOnce = false) {
      const places = new Map(Array.from(told.values(), one => [one, one.now]))
      let isAnyGone = false
      for (const [one, before] of places) {
        const { place, isGone } = move(before.place)
        isAnyGone ||= isGone && !before.isGone
        one.now = { place, isGone: isGone || before.isGone }
      }
      if (isAnyGone || isUndoneAtOnce) states.push({ state: before, places })
      states.splice(0, Math.max(0, states.length - maxStates()))
    },

    /** An undo or redo also brings back the places that a change had taken away. */
    returnTo(present: State) {
      for (const { places } of states.filter(({ state }) => isSame(state, present)).reverse())
        for (const [one, where] of places) {
          one.now = where
          // Somebody was told of the same place again, but of what isn't there any more.
          const key = JSON.stringify(one.place)
          if (!where.isGone && told.get(key)?.now.isGone) told.set(key, one)
        }
    },
  }
}

const isInPlace = <Place>({ place, now }: Told<Place>) =>
  !now.isGone && JSON.stringify(now.place) === JSON.stringify(place)
