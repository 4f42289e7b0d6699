/** A pattern in which "*" stands for anything, as a piece of a regular expression. */
export function wildcard(pattern: string, anything = '.*'): string {
  return pattern
    .split('*')
    .map(text => text.replace(/[.+?^${}()|[\]\\]/g, '\\$&'))
    .join(anything)
}
