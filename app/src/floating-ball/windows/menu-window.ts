/** The ball's menu. It is made for each right click, and gone as soon as the user turns to something else. */
import type { FloatingServices } from './floating-window'
import { type BallPlacement, resolveMenuBounds } from './geometry'
import type { LocalWindows } from './local-windows'
import type { BallVisibility } from './page-records'

export function createMenuWindow(
  { reportProductEvent }: FloatingServices,
  localWindows: LocalWindows,
  visibility: Readonly<BallVisibility>,
) {
  const slot = localWindows.slot('menu')

  return {
    destroy: slot.destroy,

    openBeside(ball: BallPlacement) {
      const record = slot.open(resolveMenuBounds(ball))
      const { window, page } = record
      const close = () => slot.record() === record && slot.destroy()
      // A window must not be destroyed inside an event of its own page.
      const closeSoon = () => setImmediate(close)
      window.on('blur', close)
      // On macOS only the page hears that another program has taken the keyboard from a panel.
      page.on('blur', closeSoon)
      page.on('before-input-event', (_event, { type, key }) => {
        if (type === 'keyDown' && key === 'Escape') closeSoon()
      })
      window.once('ready-to-show', () => {
        if (slot.record() !== record || visibility.suppressed) return
        window.show()
        if (window.isVisible())
          reportProductEvent({ page: 'floatball', action: 'block_show', block: 'menu' })
        window.focus()
      })
    },
  }
}
