/** One tab of the embedded browser on the right of the page. Only a computer's workspace is offered the browser. */

if (window.orvoDesktopBrowser) sample.section('browser', '内置浏览器', buildBrowser)

/**
 * The page and the native view share the window: `layout` computes the right-hand strip, `place`
 * clears the same strip in the page and sends the bounds, and `isOpen` decides whether there is
 * anything to place.
 */
function buildBrowser({ row, button }) {
  const browser = orvoDesktopBrowser
  const browserId = 'browser:sample'
  // Keeps the last two labels of the host name: a.b.c gives sites.b.c.
  const initialUrl = `https://sites.${location.hostname.split('.').slice(-2).join('.')}/`
  const showTitle = row('title', '标题')
  const showState = row('state', '状态')
  let isOpen = false

  // In a frame 1200 wide and 800 high the view is 480 wide, starts at x 720 and takes the full
  // height.
  function layout() {
    const width = Math.round(innerWidth * 0.4)
    const bounds = { x: innerWidth - width, y: 0, width, height: innerHeight }
    const colorScheme = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
    return { browserId, bounds, appearance: { colorScheme } }
  }

  /** Only the top frame knows where a child frame lies in the window. */
  function place() {
    // The margin has to match the 0.4 in `layout`. It is set before the return below, so that
    // closing gives the space back.
    document.body.style.marginRight = isOpen ? '40%' : ''
    if (!isOpen) return
    if (window === top) browser.layout(layout())
    else parent.postMessage({ ...layout(), action: 'orvo-embedded-browser-layout' }, '*')
  }

  addEventListener('resize', place)
  browser.subscribe(state => {
    // States of other browser tabs are ignored.
    if (state.browserId !== browserId) return
    showTitle(state.title)
    showState(state.error ? '加载失败' : state.loading ? '加载中' : '已加载')
  })

  button('open', '打开', async () => {
    const { error } = await browser.open({ ...layout(), initialUrl })
    if (error) throw new Error(error.code)
    // Set only after a successful opening, so a failure leaves the page at full width.
    isOpen = true
    place()
  })
  for (const [action, label] of Object.entries({ back: '后退', forward: '前进', reload: '刷新' }))
    button(action, label, () => browser.action({ browserId, action }))
  button('close', '关闭', async () => {
    await browser.close(browserId)
    isOpen = false
    place()
    showTitle('')
    showState('')
  })
}
