/** The device page tells the launcher around it that it has come up. */

const beat = () => top.postMessage({ action: 'dizevozo_alive' }, '*')

if (window !== top) {
  beat()
  setInterval(beat, 2000)
}
