/** The named events of other programs, and the client's own module. */

/** For tests: the names that exist now. */
export const namedEvents = new Set<string>()

export const OpenEventW = (_access: number, _inherit: number, name: string) =>
  Number(namedEvents.has(name))

export const GetModuleHandleW = () => 0x40_0000
