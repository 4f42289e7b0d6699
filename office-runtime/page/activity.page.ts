/** Tells when an editor's page can be loaded again without taking anything from the user, who then finds the same place. */
import type { Saving } from './saving.page'

const KEY = 'place'
/** After this time without any input, the user is reading, or away. */
const PAUSE_MS = 3000
const INPUTS = ['keydown', 'pointerdown', 'pointermove', 'wheel']
/** The page's own fields, such as those of the search and the selection toolbar. */
const FIELDS = 'textarea, input:not([type=checkbox])'

export interface Place {
  /** Whether the user can be brought back so exactly that he may be in the document meanwhile. */
  isExact?: boolean
  /** Where the user is in the document. */
  place?(): unknown
  /** Takes what `place` has returned. The document may have become shorter since. */
  goTo?(place: never): void
}

export function watchActivity(editor: Place, saving: Saving, main: HTMLElement) {
  let isComposing = false
  addEventListener('compositionstart', () => (isComposing = true), true)
  addEventListener('compositionend', () => (isComposing = false), true)
  let lastInputAt = 0
  for (const type of INPUTS) {
    addEventListener(type, () => (lastInputAt = performance.now()), {
      capture: true,
      passive: true,
    })
  }
  const scroller = main.firstElementChild
  comeBack()

  return {
    isIdle() {
      const focused = document.activeElement as HTMLInputElement | null
      const isWriting = !!focused?.matches(FIELDS) && focused.value !== ''
      const isBusy = isComposing || isWriting || !!document.querySelector('.slideshow')
      return !isBusy && !saving.state.isSaving && !saving.isUnsaved()
    },

    /** Whether a user who is in the document would hardly notice it. A field or selection is about to be used. */
    isPausing() {
      const isUsing = document.activeElement?.matches(FIELDS) || !getSelection()?.isCollapsed
      return !!editor.isExact && !isUsing && performance.now() - lastInputAt > PAUSE_MS
    },

    leave() {
      const place = { own: editor.place?.(), scrollTop: scroller?.scrollTop }
      sessionStorage.setItem(KEY, JSON.stringify(place))
    },
  }

  function comeBack() {
    const stored = sessionStorage.getItem(KEY)
    sessionStorage.removeItem(KEY)
    if (!stored) return
    const { own, scrollTop } = JSON.parse(stored)
    if (own) editor.goTo?.(own as never)
    if (scroller) scroller.scrollTop = scrollTop
  }
}
