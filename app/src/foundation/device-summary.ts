/** One line that describes this computer, for the diagnostics of update checks. */
import os from 'node:os'

type SystemInformation = Pick<typeof os, 'platform' | 'release' | 'arch' | 'cpus' | 'totalmem'>

export function buildDeviceSummary(system: SystemInformation = os): string {
  const processors = system.cpus()
  return [
    `os=${system.platform()}`,
    `osVer=${system.release()}`,
    `arch=${system.arch()}`,
    `cpu=${processors[0]?.model ?? ''}`,
    `cores=${processors.length}`,
    `mem=${(system.totalmem() / 1024 ** 3).toFixed(1)}GB`,
  ].join(';')
}
