/** Reads the options by which another program hands over the user's login, or starts the client unseen. */
import { OPTIONS } from '../../launch/options'
import { isOption } from '../../lib/command-line'

export const MAX_ENCRYPTED_LENGTH = 16_384

export type ExternalLoginIntent =
  | { ok: false; error: string }
  | { ok: true; kind: 'background' | 'empty' }
  | { ok: true; kind: 'import'; encrypted: string; allowEmptyLogin?: true; background?: true }

const INVALID = { ok: false, error: 'INVALID_ARGUMENT' } as const

export function parseExternalLoginIntent(
  argv: readonly string[],
  { allowEmptyLogin = false } = {},
): ExternalLoginIntent | undefined {
  const backgrounds = argv.filter(argument => argument === OPTIONS.background).length
  const [encrypted, another] = argv.flatMap((argument, index) =>
    isOption(argument, OPTIONS.importLogin) ? [importValue(argument, argv[index + 1])] : [],
  )
  if (backgrounds > 1 || another !== undefined) return INVALID
  if (encrypted === undefined) return backgrounds ? { ok: true, kind: 'background' } : undefined
  if (!encrypted && allowEmptyLogin) return { ok: true, kind: 'empty' }
  if (!encrypted || encrypted.length > MAX_ENCRYPTED_LENGTH) return INVALID
  return {
    ok: true,
    kind: 'import',
    encrypted,
    ...(allowEmptyLogin && { allowEmptyLogin }),
    ...(backgrounds > 0 && { background: true }),
  }
}

export function isBackgroundLogin(intent: ExternalLoginIntent | undefined): boolean {
  return (
    !!intent?.ok && (intent.kind === 'import' ? !!intent.background : intent.kind === 'background')
  )
}

/** Whether files or documents of the same launch have to wait for this login. */
export function contentNeedsLogin(
  intent: ExternalLoginIntent | undefined,
): intent is ExternalLoginIntent {
  return !!intent && (!intent.ok || (intent.kind === 'import' && !intent.background))
}

/** The option may have no value. Unlike other options, it never takes the next option as its value. */
function importValue(argument: string, next = ''): string {
  if (argument !== OPTIONS.importLogin) return argument.slice(OPTIONS.importLogin.length + 1)
  return next.startsWith('--') ? '' : next
}
