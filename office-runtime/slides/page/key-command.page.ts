/** AltGr, which types letters on some keyboards, comes as Ctrl with Alt. */
export const isCommand = ({ ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  (ctrlKey || metaKey) && !altKey
