/** Makes a value when it is first asked for, so that a start doesn't pay for what it never uses. */
export function lazy<Value>(make: () => Value) {
  let made: { value: Value } | undefined
  const get = () => {
    made ??= { value: make() }
    return made.value
  }
  /** The value if it has been made; for releasing it without making it first. */
  get.ifMade = () => made?.value
  return get
}

export type Lazy<Value> = ReturnType<typeof lazy<Value>>
