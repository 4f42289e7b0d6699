/** A dialog that covers native views too: this page fills the overlay's document and keeps all the state. */

sample.section('overlay', '浮层', ({ row, button }) => {
  const showState = row('state', '对话框')
  let overlay

  async function layOut(visible) {
    const bounds = { x: 0, y: 0, width: innerWidth, height: innerHeight }
    // The row follows the client's answer, not the `visible` that was asked for.
    const { active } = await orvoDesktopOverlay.layout({
      id: 'sample',
      mode: 'modal',
      bounds,
      visible,
    })
    showState(active ? '已显示' : '已隐藏')
  }

  // Resolves at the first message from the overlay's own window; messages from other windows are
  // ignored. The caller fills the document only after that.
  function openOverlay() {
    overlay = orvoDesktopOverlay.open('sample')
    return new Promise(resolve => {
      addEventListener('message', ({ source }) => source === overlay && resolve())
    })
  }

  button('show', '显示对话框', async () => {
    // An overlay that is still open is used again, and its body is overwritten.
    if (!overlay || overlay.closed) await openOverlay()
    const { body } = overlay.document
    body.innerHTML = '<dialog open><p>这个对话框在所有视图之上。</p><button>关闭</button></dialog>'
    // The handler belongs to this page though the button is in the other document. It empties and
    // hides the overlay but leaves its window open for the next time.
    body.querySelector('button').onclick = () => {
      body.replaceChildren()
      layOut(false)
    }
    await layOut(true)
  })
})
