/** The systems on which the floating ball exists. */

export const isFloatingBallSupportedPlatform = (platform: string) =>
  platform === 'win32' || platform === 'darwin'
