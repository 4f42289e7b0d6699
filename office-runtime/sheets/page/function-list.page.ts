/** The list of functions that opens below a formula while it is being typed. */
import { toDisposable } from '@univerjs/core'
import { IDescriptionService, IShortcutService, KeyCode } from '@univerjs/preset-sheets-core'
import type { Grid } from './grid.page'
import { typedText } from './typing.page'

export const LIST = '[data-u-comp=sheets-formula-editor]'
const LIST_KEYS = 'sheet.formula-embedding-editor.search_function.'

/**
 * Enter always ends the typing. The other keys and clicks reach the list only while it belongs to the text: Univer
 * refreshes it some time after the last letter, and would replace what has been typed since.
 */
export function offerFunctions({ injector }: Grid) {
  const functions = injector.get(IDescriptionService)
  const search = functions.getSearchListByNameFirstLetter.bind(functions)
  let searchedText: string | undefined
  functions.getSearchListByNameFirstLetter = word => {
    searchedText = typedText(injector)
    return search(word)
  }
  const isCurrent = () => typedText(injector) === searchedText

  const shortcuts = injector.get(IShortcutService)
  const register = shortcuts.registerShortcut.bind(shortcuts)
  shortcuts.registerShortcut = shortcut => {
    if (!shortcut.id.startsWith(LIST_KEYS)) return register(shortcut)
    if (shortcut.binding === KeyCode.ENTER) return toDisposable(() => {})
    return register({ ...shortcut, preconditions: isCurrent })
  }
  addEventListener(
    'click',
    event => {
      const isInList = event.target instanceof Element && event.target.closest(LIST)
      if (isInList && !isCurrent()) event.stopPropagation()
    },
    true,
  )
}
