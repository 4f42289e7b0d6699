/** The page commands that bind this computer and sign the user out. */
import type { WebContents } from 'electron'
import { type AppCommands, onlyFor } from '../../bridge/app-commands'
import { isEntryOrAuthWorkVmTop, isEntryTop, PERMISSION_DENIED } from '../../bridge/command-callers'
import type { DeviceBindResult } from '../bind-result'
import { refusedSnapshot } from './snapshot'
import type { BindTaskManager } from './window-bind-tasks'

const ONLY_THE_ENTRY = { code: 'PERMISSION_DENIED', msg: '仅固定启动入口可发起设备绑定' }

export interface BindServices {
  /** Binds at once, outside any task and without waiting for other bindings. */
  ensureCurrentDeviceBound: () => Promise<DeviceBindResult>
  managerOf: (owner: WebContents) => BindTaskManager
  clearOrvoAuthCookies: () => Promise<object>
}

export function bindCommands(services: BindServices): AppCommands {
  const task = (operation: 'start' | 'get' | 'retry' | 'cancel') =>
    onlyFor(isEntryTop, refusedSnapshot('PERMISSION_DENIED'), ({ sender, text }) =>
      services.managerOf(sender.contents)[operation](text),
    )

  return {
    EnsureCurrentDeviceBound: onlyFor(isEntryTop, ONLY_THE_ENTRY, () =>
      services.ensureCurrentDeviceBound(),
    ),
    StartCurrentDeviceBindV2: task('start'),
    GetCurrentDeviceBindProgress: task('get'),
    RetryCurrentDeviceReady: task('retry'),
    CancelCurrentDeviceBind: task('cancel'),
    ClearOrvoDeskAuthCookies: onlyFor(isEntryOrAuthWorkVmTop, PERMISSION_DENIED, () =>
      services.clearOrvoAuthCookies(),
    ),
  }
}
