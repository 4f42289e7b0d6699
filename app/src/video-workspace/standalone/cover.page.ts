/** Covers the editor of a page once its film has been opened in another one. */
import { EDITOR_GONE } from '../shared/editorGone'

/** It may come in the middle of a word: not its button gets the keyboard, which the next space would press. */
export function coverEditor(isHostThere: () => Promise<boolean>) {
  const cover = document.createElement('dialog')
  cover.className = 'video-operation'
  cover.tabIndex = -1
  const button = document.createElement('button')
  button.className = 'lds-action-surface'
  button.dataset.ldsVariant = 'video-primary'
  button.textContent = '在此继续'
  button.onclick = async () => {
    if (await isHostThere().catch(() => false)) location.reload()
    else cover.textContent = EDITOR_GONE
  }
  const show = () => {
    cover.showModal()
    cover.focus()
  }
  cover.onclose = show // Escape closes it
  cover.onkeydown = event => event.stopPropagation() // the editor has keys of its own
  cover.append('影片已在另一个页面中打开', button)
  document.body.append(cover)
  show()
}
