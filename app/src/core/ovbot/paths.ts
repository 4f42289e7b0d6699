/** Finds the bot helper's executable. */
import fs from 'node:fs'
import path from 'node:path'
import { APPLICATION_FOLDER } from '../../foundation/application'
import type { ResourceLocations } from '../../foundation/core/native-library'

export interface OvbotLocations extends ResourceLocations {
  env?: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
}

/** A helper that the environment names and no other; else the installed one, else one built beside the sources. */
export function resolveOvbotBin({
  env = process.env,
  platform = process.platform,
  resourcesFolder = (process as { resourcesPath?: string }).resourcesPath,
  applicationFolder = APPLICATION_FOLDER,
}: OvbotLocations = {}): string | null {
  const override = env.ORVO_OVBOT_BIN?.trim()
  if (override) return fs.existsSync(override) ? override : null

  const isWindows = platform === 'win32'
  const folders = [
    ...(resourcesFolder ? [path.join(resourcesFolder, 'vude_ovbot')] : []),
    path.join(applicationFolder, 'build', 'ovbot', isWindows ? 'win' : 'mac'),
    path.join(applicationFolder, '..', 'ovbot', 'dist'),
    path.join(applicationFolder, '..', 'ovbot'),
  ]
  const candidates = folders.map(folder => path.join(folder, isWindows ? 'ovbot.exe' : 'ovbot'))
  return candidates.find(file => fs.existsSync(file)) ?? null
}
