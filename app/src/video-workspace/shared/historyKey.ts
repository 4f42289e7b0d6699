type Press = { keyCode: number } & Record<'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey', boolean>

/** What a pressed key does: Ctrl+Z undoes, Ctrl+Shift+Z and Ctrl+Y redo. With Alt they are letters of some keyboards. */
export function historyKeyOf(press: Press): 'undo' | 'redo' | undefined {
  if (!(press.ctrlKey || press.metaKey) || press.altKey) return
  const letter = String.fromCharCode(press.keyCode) // a Latin one on any keyboard layout
  if (letter === 'Y') return 'redo'
  if (letter === 'Z') return press.shiftKey ? 'redo' : 'undo'
}
