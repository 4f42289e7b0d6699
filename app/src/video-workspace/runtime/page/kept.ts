/** Built-in functions, kept for calls that the film can't intercept: it may replace any method of a prototype. */

const { call } = Function.prototype

export const keep = <Self, Rest extends unknown[], Result>(
  method: (this: Self, ...rest: Rest) => Result,
): ((self: Self, ...rest: Rest) => Result) => call.bind(method) as never

export const getterOf = <Owner extends object, Name extends keyof Owner>(
  owner: Owner,
  name: Name,
) => keep(Object.getOwnPropertyDescriptor(owner, name)!.get as (this: Owner) => Owner[Name])
