/** In the client a link opens no window: it comes back to the page, which decides where it goes. */

sample.section('links', '链接', ({ row, button }) => {
  const showLink = row('received', '收到的链接')
  const openTask = window.openUrlCallback
  window.openUrlCallback = link => {
    showLink(link)
    openTask(link)
  }
  button('open', '打开一个链接', () => window.open('/help', '_blank'))
})
