/** The permission to listen to the keyboards. A test takes it away by writing false to the machine's "input-monitoring". */
import { openMachine } from '../../machine.ts'

export const CGPreflightListenEventAccess = () => openMachine().read('input-monitoring', true)

export function CGRequestListenEventAccess() {
  openMachine().noteCall('permission-prompt', ['input-monitoring'])
  return CGPreflightListenEventAccess()
}
