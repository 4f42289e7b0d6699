import { publicErrorCode } from './coded-error'

/** True also for a process that this one may not signal, such as an elevated installer's. */
export function isProcessAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return publicErrorCode(error, '') === 'EPERM'
  }
}
