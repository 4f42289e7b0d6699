/** The played Mac's keyboard under the hands of a person, who has another one. */
import { setHotKey } from './libraries/carbon.ts'
import { setKey } from './libraries/iokit.ts'

/** Browsers' names of the keys, in the order of their HID usages. */
const KEYS = [
  ...Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', letter => `Key${letter}`),
  ...Array.from('1234567890', digit => `Digit${digit}`),
  ...['Enter', 'Escape', 'Backspace', 'Tab', 'Space', 'Minus', 'Equal', 'BracketLeft'],
  ...['BracketRight', 'Backslash', 'IntlHash', 'Semicolon', 'Quote', 'Backquote', 'Comma'],
  ...['Period', 'Slash', 'CapsLock', ...Array.from({ length: 12 }, (_, index) => `F${index + 1}`)],
  ...['PrintScreen', 'ScrollLock', 'Pause', 'Insert', 'Home', 'PageUp', 'Delete', 'End'],
  ...['PageDown', 'ArrowRight', 'ArrowLeft', 'ArrowDown', 'ArrowUp'],
]
const MODIFIERS = ['Left', 'Right'].flatMap(side =>
  ['Control', 'Shift', 'Alt', 'Meta'].map(name => name + side),
)
const [FIRST_KEY, FIRST_MODIFIER] = [0x04, 0xe0]
/** Most keyboards keep Fn to themselves, so the right Control key, which no Mac has, stands in for it. */
const FN = ['Fn', 'ControlRight']

const usages = new Map<string, number | 'Fn'>([
  ...KEYS.map((code, index) => [code, FIRST_KEY + index] as const),
  ...MODIFIERS.map((code, index) => [code, FIRST_MODIFIER + index] as const),
  ...FN.map(code => [code, 'Fn'] as const),
])

export function turnKey({ code }: { code: string }, isDown: boolean) {
  const usage = usages.get(code)
  if (usage) setKey(usage, isDown)
}

export const turnShortcut = setHotKey
