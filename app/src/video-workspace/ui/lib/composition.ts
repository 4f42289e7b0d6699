/** Whether a key belongs to an input method's composition. Some methods tell it only by the old key code. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229
}
