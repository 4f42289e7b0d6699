/** A key of another script, such as "ы", counts as the Latin letter that programs expect there: Ctrl+S works on any keyboard. */
const OTHER_SCRIPT = /^[^\0-\u024f]$/

type Press = Pick<KeyboardEvent, 'key' | 'keyCode' | 'altKey'>

/** In lower case. With Alt or AltGr some keyboards type such signs on purpose. */
export const shortcutKey = ({ key, keyCode, altKey }: Press) =>
  (OTHER_SCRIPT.test(key) && !altKey ? String.fromCharCode(keyCode) : key).toLowerCase()
