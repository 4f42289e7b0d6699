/** What the floating ball hears of the system. The native libraries are loaded only once the ball runs. */
import { BrowserWindow, clipboard, powerMonitor, screen } from 'electron'
import type { NativeHooks, NativeSide } from '../../src/floating-ball/contracts'
import { createNativeSide, type NativeCallbacks } from '../../src/floating-ball/system/native-side'
import type { Needs } from '../bootstrap'

type ServicesModule = typeof import('../../src/floating-ball/system/platform-services')

export function makeNativeSide(
  { quit, resolvePath }: Needs<'quit' | 'resolvePath'>,
  hooks: NativeHooks,
): NativeSide {
  const { platform } = process
  return createNativeSide({ platform, powerMonitor, createNativeServices }, hooks)

  function createNativeServices(callbacks: NativeCallbacks) {
    const services: ServicesModule = require('../../src/floating-ball/system/platform-services')
    const create =
      platform === 'darwin' ? services.createMacServices : services.createWindowsServices
    const electron = { BrowserWindow, clipboard, powerMonitor, screen }
    return create({
      ...callbacks,
      electron,
      resolvePath,
      isQuitting: quit.isQuitting,
      windows: hooks.windows,
      log: hooks.log,
    })
  }
}
