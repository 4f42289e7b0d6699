/** Reports the page's errors. Loaded before the film's own code, which can fail while it loads. */
import { send } from './host'

const LONGEST = 2000

// Whoever takes a picture of the page reads the first error from it.
function report(text: string) {
  // Chromium's notice that an observer has changed sizes again, as a title does that fits itself into its line.
  if (text.startsWith('ResizeObserver loop')) return
  const error = text.slice(0, LONGEST)
  document.documentElement.dataset.videoError ??= error
  send('error', { error })
}

window.addEventListener('error', ({ message }) => report(message))
window.addEventListener('unhandledrejection', ({ reason }) => report(String(reason)))
