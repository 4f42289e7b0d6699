/** Reports the page's errors. Loaded before the film's own code, which can fail while it loads. */
import { send } from './host'

// Whoever takes a picture of the page reads the first error from it.
function report(error: string) {
  document.documentElement.dataset.videoError ??= error
  send('error', { error })
}

window.addEventListener('error', ({ message }) => report(message))
window.addEventListener('unhandledrejection', ({ reason }) => report(String(reason)))
