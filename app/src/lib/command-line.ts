/** Reads command-line options that are given either followed by their value or joined to it by "=". */

/** Every non-empty value of the option, in order. */
export function optionValues(argv: readonly string[], name: string): string[] {
  return optionOccurrences(argv, name).filter(value => value !== '')
}

/** One value each time the option stands there, '' for a missing one. What follows it is its value, never an option. */
export function optionOccurrences(argv: readonly string[], name: string): string[] {
  const values: string[] = []
  for (let index = 0; index < argv.length; index++) {
    const argument = argv[index]!
    if (argument === name) values.push(argv[++index] ?? '')
    else if (argument.startsWith(`${name}=`)) values.push(argument.slice(name.length + 1))
  }
  return values
}

/** Whether the argument is the option, alone or joined to a value. */
export function isOption(argument: string, name: string): boolean {
  return argument === name || argument.startsWith(`${name}=`)
}
