/** Executable paths in a form in which two names of one Windows program compare equal. */
import path from 'node:path'

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const CONTROL_CHARACTER = /[\u0000-\u001f]/
const ABSOLUTE_EXECUTABLE = /^([a-z]:[\\/]|\\\\[^\\"]+\\[^\\"])[^"]*\.exe$/i

export function normalizeWindowsExecutable(text: unknown): string | undefined {
  if (typeof text !== 'string' || CONTROL_CHARACTER.test(text) || !ABSOLUTE_EXECUTABLE.test(text))
    return
  return path.win32.normalize(text).toLowerCase()
}

/** The program of a command line. The driver quotes a path with blanks only when arguments follow. */
export function windowsExecutablePath(commandLine: unknown): string | undefined {
  if (typeof commandLine !== 'string' || CONTROL_CHARACTER.test(commandLine)) return
  const text = commandLine.trim()
  if (text.startsWith('"')) return normalizeWindowsExecutable(/^"([^"]*)"/.exec(text)?.[1])
  return normalizeWindowsExecutable(/^\S+\.exe(?=\s|$)/i.exec(text)?.[0] ?? text)
}
