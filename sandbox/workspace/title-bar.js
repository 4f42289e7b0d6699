/** The client's window has no frame of its own on Windows: the top page draws one. */

const bar = document.querySelector('header')
/**
 * Only `window_move` is given an `action`; for the other commands it is undefined.
 */
const control = (cmd, action) => sample.command('NativeBrowserControl', { cmd, action })

function button(textContent, title, onclick) {
  bar.append(Object.assign(document.createElement('button'), { textContent, title, onclick }))
}

if (sample.isInClient && window === top) {
  if (!navigator.platform.startsWith('Mac')) {
    button('–', '最小化', () => control('window_minimize'))
    button('□', '最大化', async () => {
      // For this command `succ` holds the answer to the question, so false means that the window
      // is not maximized.
      const { succ: isMaximized } = await control('window_is_maximized')
      control(isMaximized ? 'window_restore' : 'window_maximize')
    })
    button('×', '关闭', () => control('window_close'))
  }
  // The buttons are appended after it, so the first child stays the header's own. Pressing it
  // starts the move and letting go ends it; on a Mac it works without the buttons.
  bar.firstChild.onpointerdown = () => control('window_move', 'down')
  bar.firstChild.onpointerup = () => control('window_move', 'up')
  bar.hidden = false
}
