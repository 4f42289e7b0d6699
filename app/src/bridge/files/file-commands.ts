/** The commands with which a page lets the user choose a folder, and has the system open a folder or a file. */
import type { Stats } from 'node:fs'
import path from 'node:path'
import type { BrowserWindow, Dialog, OpenDialogOptions, Shell } from 'electron'
import { foreignFiles } from '../../lib/foreign-files'
import { textOf } from '../../lib/values'
import {
  type AppCommand,
  type AppCommands,
  failure,
  INVALID_ARGUMENT,
  readObject,
} from '../app-commands'
import { isEntryOrWorkVmTop } from '../command-callers'
import { isUnchanged } from '../frame-owner'
import type { LocalFileGrantStore } from './grant-store'

export const CANCELLED = { succ: false, cancelled: true } as const

interface FileCommandsOptions {
  dialog: Pick<Dialog, 'showOpenDialog'>
  shell: Pick<Shell, 'openPath'>
  grants: Pick<LocalFileGrantStore, 'grantDirectory'>
}

export function fileCommands({ dialog, shell, grants }: FileCommandsOptions): AppCommands {
  return {
    /** The user's choice in the dialog is a grant, but only to the top page that asked and is still there. */
    async ChooseDirectory(call) {
      const mayGrant = isEntryOrWorkVmTop(call)
      const choice = await chooseDirectory(call.window)
      if (!choice.succ || !mayGrant || !isUnchanged(call.sender)) return choice
      return grants.grantDirectory(choice.path) ? choice : failure('DIRECTORY_GRANT_FAILED')
    },

    OpenDirectory: opener(
      stats => stats.isDirectory(),
      'DIRECTORY_UNAVAILABLE',
      'OPEN_DIRECTORY_FAILED',
    ),
    OpenFile: opener(stats => stats.isFile(), 'FILE_UNAVAILABLE', 'OPEN_FILE_FAILED'),
  }

  async function chooseDirectory(window: BrowserWindow | null) {
    const options: OpenDialogOptions = { properties: ['openDirectory', 'createDirectory'] }
    try {
      const { canceled, filePaths } = await (window
        ? dialog.showOpenDialog(window, options)
        : dialog.showOpenDialog(options))
      if (canceled || !filePaths[0]) return CANCELLED
      return { succ: true as const, path: path.resolve(filePaths[0]) }
    } catch {
      return failure('CHOOSE_DIRECTORY_FAILED')
    }
  }

  function opener(
    isKind: (stats: Stats) => boolean,
    unavailable: string,
    failed: string,
  ): AppCommand {
    return async ({ text }) => {
      const target = textOf(readObject(text)?.path)
      if (!path.isAbsolute(target)) return INVALID_ARGUMENT
      if (!(await foreignFiles.stat(target).then(isKind, () => false))) return failure(unavailable)
      try {
        return (await shell.openPath(target)) ? failure(failed) : { succ: true }
      } catch {
        return failure(failed)
      }
    }
  }
}
