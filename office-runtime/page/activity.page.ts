/** Tells when an editor's page can be loaded again without taking anything from the user, who then finds the same place. */
import { watchComposition } from '../../app/src/lib/composition.page'
import type { Saving } from './saving.page'

const KEY = 'place'
/** After this time without any input, the user is reading, or away. */
const PAUSE_MS = 3000
const INPUTS = ['keydown', 'pointerdown', 'pointermove', 'wheel']
/** The page's own fields, such as those of the search and the selection toolbar. */
const FIELDS = 'textarea, input:not([type=checkbox])'
const MENUS = 'select:focus, :popover-open'

export interface Place {
  /** Whether the user can be brought back so exactly that he may be working in the document meanwhile. */
  isExact?: boolean
  /** Where the user is in the document. */
  place?(): unknown
  /** Takes what `place` has returned. The document may have become shorter since. */
  goTo?(place: never): void
}

export function watchActivity(editor: Place, saving: Saving, main: HTMLElement) {
  const composingField = watchComposition()
  let lastInputAt = 0
  /** Until then he is where the page has opened, and the next one will open there too. */
  let hasUserMoved = false
  const onInput = ({ type }: Event) => {
    lastInputAt = performance.now()
    hasUserMoved ||= type !== 'pointermove'
  }
  for (const type of INPUTS) addEventListener(type, onInput, { capture: true, passive: true })
  const scroller = main.firstElementChild
  const here = () => JSON.stringify({ own: editor.place?.(), scrollTop: scroller?.scrollTop })
  const cameFrom = sessionStorage.getItem(KEY)
  if (cameFrom) comeBack(cameFrom)
  const arrivedAt = cameFrom && here()

  return {
    isIdle() {
      const focused = document.activeElement as HTMLInputElement | null
      const isWriting = !!focused?.matches(FIELDS) && focused.value !== ''
      const isBusy = composingField() || isWriting || !!document.querySelector('.slideshow')
      return !isBusy && !saving.state.isSaving && !saving.isUnsaved()
    },

    /** Whether a user in the document would hardly notice a reload. He would while using a field, menu or selection. */
    isPausing() {
      const isInField = document.activeElement?.matches(FIELDS) || document.querySelector(MENUS)
      const isUsing = isInField || !getSelection()?.isCollapsed
      const returnsExactly = editor.isExact || !hasUserMoved
      return returnsExactly && !isUsing && performance.now() - lastInputAt > PAUSE_MS
    },

    leave() {
      const place = here()
      // An unfinished file may have lacked the place that he came from. Unless he has moved on, he returns there.
      sessionStorage.setItem(KEY, cameFrom && place === arrivedAt ? cameFrom : place)
    },
  }

  function comeBack(place: string) {
    sessionStorage.removeItem(KEY)
    const { own, scrollTop } = JSON.parse(place)
    if (own) editor.goTo?.(own as never)
    if (scroller) scroller.scrollTop = scrollTop
  }
}
