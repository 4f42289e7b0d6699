/** Runs one of the core's commands through Windows' elevation prompt. Neither its output nor its end can be seen. */
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import { nativeFunctionOnWorker } from '../../lib/native-function'

const SW_HIDE = 0
/** ShellExecute returns it when the user has declined the prompt, too. */
const ACCESS_DENIED = 5
const LAST_ERROR_VALUE = 32

/** The call returns only when the user has answered the prompt, so it is made off the main thread. */
const shellExecuteW = nativeFunctionOnWorker<
  [null, string, string, string, string, number],
  number | bigint
>('intptr_t __stdcall ShellExecuteW(void*, str16, str16, str16, str16, int)')

export async function runElevatedWindows(
  executable: string,
  args: string[],
  { platform = process.platform, execute = shellExecute } = {},
) {
  if (platform !== 'win32') return refusal('UNSUPPORTED_PLATFORM', false)
  try {
    const parameters = args.map(quoteWindowsArg).join(' ')
    const value = await execute(executable, parameters, path.dirname(executable))
    if (value > LAST_ERROR_VALUE) return { ok: true, code: 0, elevated: true }
    if (value === ACCESS_DENIED) return refusal('USER_CANCELLED', false)
    return refusal(`SHELLEXECUTE_${value}`, true)
  } catch (error) {
    return { ...refusal('ELEVATION_FAILED', true), stderr: errorMessage(error) }
  }
}

/** By the rules with which Windows programs split their command line. */
export function quoteWindowsArg(value: string): string {
  if (!/[\s"]/.test(value)) return value
  return `"${value.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, '$1$1')}"`
}

async function shellExecute(file: string, parameters: string, folder: string): Promise<number> {
  return Number(
    await shellExecuteW('shell32.dll', null, 'runas', file, parameters, folder, SW_HIDE),
  )
}

function refusal(code: string, needsElevation: boolean) {
  return { ok: false, code, needsElevation }
}
