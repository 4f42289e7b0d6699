/** Tells when an editor's page can be loaded again without taking anything from the user, who then finds the same place. */
import type { Saving } from './saving.page'

const KEY = 'place'
/** The page's own fields, such as those of the search and the selection toolbar. */
const FIELDS = 'textarea, input:not([type=checkbox])'

export interface Place {
  /** Where the user is in the document. */
  place?(): unknown
  /** Takes what `place` has returned. The document may have become shorter since. */
  goTo?(place: never): void
}

export function watchActivity(editor: Place, saving: Saving, main: HTMLElement) {
  let isComposing = false
  addEventListener('compositionstart', () => (isComposing = true), true)
  addEventListener('compositionend', () => (isComposing = false), true)
  const scroller = main.firstElementChild
  comeBack()

  return {
    isIdle() {
      const focused = document.activeElement as HTMLInputElement | null
      const isWriting = !!focused?.matches(FIELDS) && focused.value !== ''
      const isBusy = isComposing || isWriting || !!document.querySelector('.slideshow')
      return !isBusy && !saving.state.isSaving && !saving.isUnsaved()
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
