/** Reads the options by which another program hands over the user's login, or starts the client unseen. */
import { isOption } from '../../lib/command-line'

export const IMPORT_OPTION = '--import-qt'
export const MAX_ENCRYPTED_LENGTH = 16_384

export type ExternalLoginIntent =
  | { ok: false; error: string }
  | { ok: true; kind: 'background' | 'empty' }
  | { ok: true; kind: 'import'; encrypted: string; allowEmptyQt?: true; background?: true }

const INVALID = { ok: false, error: 'INVALID_ARGUMENT' } as const

export function parseExternalLoginIntent(
  argv: readonly string[],
  { allowEmptyQt = false } = {},
): ExternalLoginIntent | undefined {
  const backgrounds = argv.filter(argument => argument === '--background').length
  const [encrypted, another] = argv.flatMap((argument, index) =>
    isOption(argument, IMPORT_OPTION) ? [importValue(argument, argv[index + 1])] : [],
  )
  if (backgrounds > 1 || another !== undefined) return INVALID
  if (encrypted === undefined) return backgrounds ? { ok: true, kind: 'background' } : undefined
  if (!encrypted && allowEmptyQt) return { ok: true, kind: 'empty' }
  if (!encrypted || encrypted.length > MAX_ENCRYPTED_LENGTH) return INVALID
  return {
    ok: true,
    kind: 'import',
    encrypted,
    ...(allowEmptyQt && { allowEmptyQt }),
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

/** Unlike other options, this one takes no following option for its value. */
function importValue(argument: string, next = ''): string {
  if (argument !== IMPORT_OPTION) return argument.slice(IMPORT_OPTION.length + 1)
  return next.startsWith('--') ? '' : next
}
