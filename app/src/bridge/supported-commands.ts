/** The few commands that a page can ask about beforehand. It detects all others by their answer, so a new one needs no entry here. */

const SUPPORTED_APP_COMMANDS: ReadonlySet<unknown> = new Set([
  'CollectFeedbackLogs',
  'EnsureCurrentDeviceBound',
  'StartCurrentDeviceBindV2',
  'GetCurrentDeviceBindProgress',
  'RetryCurrentDeviceReady',
  'CancelCurrentDeviceBind',
  'ClearOrvoDeskAuthCookies',
  'SaveDesktopBootstrapPendingSend',
  'ConsumeDesktopBootstrapPendingSend',
  'NotifyAccountConflictDialogShown',
])

export function supportsAppCmd(name: unknown): boolean {
  return SUPPORTED_APP_COMMANDS.has(name)
}
