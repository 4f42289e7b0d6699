/** Hold-to-talk voice input. The floating ball's controller starts and ends it, and only then is it loaded. */
import path from 'node:path'
import electron from 'electron'
import type { KeyEvent } from '../../src/desktop-voice/keys/key-adapter'
import { voiceShortcutCommands } from '../../src/desktop-voice/messages/shortcut-commands'
import type { VoiceServices } from '../../src/desktop-voice/voice'
import type { VoiceHost, VoiceSide } from '../../src/floating-ball/contracts'
import { createUserShortcut } from '../../src/floating-ball/quick-chat/user-shortcut'
import { isFloatingBallSupportedPlatform } from '../../src/floating-ball/settings/platform'
import { lazy } from '../../src/lib/lazy'
import type { NotificationPresenter } from '../../src/notify/notification-presenter'
import type { Needs } from '../bootstrap'

/**
 * These aliases exist for the type checker alone, so naming a module here loads nothing. The
 * `require` inside a function loads it at run time, and the alias gives its result a type.
 */
type VoiceModule = typeof import('../../src/desktop-voice/desktop-voice')
type NoticesModule = typeof import('../../src/desktop-voice/voice-notices')
type WindowsModule = typeof import('../../src/desktop-voice/keys/windows-input')
type MacModule = typeof import('../../src/desktop-voice/keys/mac-input')
type ReadersModule = typeof import('../../src/floating-ball/system/mac-readers')

type ClientNeeds = Needs<'handlers' | 'messageBoxes' | 'quit' | 'resolvePath' | 'settingsFolder'>

interface Neighbours
  extends Pick<
    VoiceServices,
    'getEntryUrl' | 'givePageArguments' | 'log' | 'noteOpening' | 'openMain' | 'returnKeyboardOf'
  > {
  getHost(): VoiceHost
  notices: { presenter: Pick<NotificationPresenter, 'systemNotification'> }
}

/**
 * Returns without making the voice service. `side` and `commands` share one `lazy` instance, so
 * whichever needs it first makes it for both.
 */
export function wireVoice(
  { handlers, messageBoxes, quit, resolvePath, settingsFolder }: ClientNeeds,
  { getHost, notices, ...neighbours }: Neighbours,
) {
  const { platform } = process
  const voice = lazy(() => {
    const { createDesktopVoice }: VoiceModule = require('../../src/desktop-voice/desktop-voice')
    // `getHost` is called here, at the first use, and not during the wiring. The spreads come
    // first, so a key named below them replaces one of the same name from the host or the
    // neighbours.
    return createDesktopVoice({
      ...getHost(),
      ...neighbours,
      handlers,
      isQuitAllowed: quit.isQuitting,
      resolvePath,
      shortcutSettingsPath: path.join(settingsFolder, 'voice-shortcut.json'),
      platform,
      electron,
      globalShortcut: electron.globalShortcut,
      createShortcut: createUserShortcut,
      createNative: platform === 'darwin' ? loadMacKeys : loadWindowsKeys,
      onUnavailable,
    })
  })
  // `start` and `entryCommand` make the service if there is none yet. `dispose` and
  // `contextChanged` go through `ifMade` and do nothing in that case, so neither loads voice
  // merely to end or update it.
  const side: VoiceSide = {
    start: () => voice().start(),
    dispose: () => voice.ifMade()?.dispose(),
    contextChanged: () => voice.ifMade()?.contextChanged(),
    entryCommand: (...command) => voice().entryCommand(...command),
  }

  // On an unsupported platform the callback yields undefined before it reaches `voice()`, so
  // asking for the shortcut there does not load the service.
  return {
    side,
    commands: voiceShortcutCommands(() =>
      isFloatingBallSupportedPlatform(platform) ? voice().shortcut : undefined,
    ),
  }

  // The notices module is loaded when there is a problem to report. As a function declaration this
  // is hoisted, which lets the options above name it.
  function onUnavailable(code: string): void {
    const { showVoiceNotice }: NoticesModule = require('../../src/desktop-voice/voice-notices')
    showVoiceNotice(code, {
      presenter: notices.presenter,
      showMessageBox: messageBoxes.show,
      openExternal: url => electron.shell.openExternal(url),
      requestPermission: () => voice().shortcut.requestInputMonitoringPermission(),
    })
  }
}

/**
 * Chosen on every platform other than `darwin`, so the choice itself does not prove that this is
 * Windows.
 */
function loadWindowsKeys(onKey: (event: KeyEvent) => void) {
  const { BrowserWindow, screen } = electron
  const keys: WindowsModule = require('../../src/desktop-voice/keys/windows-input')
  return keys.createWindowsVoiceInput({ BrowserWindow, screen, onKey })
}

/**
 * The readers are spread first, so `globalShortcut`, `screen` and `onKey` win over a reader of the
 * same name.
 */
function loadMacKeys(onKey: (event: KeyEvent) => void) {
  const { globalShortcut, screen } = electron
  const readers: ReadersModule = require('../../src/floating-ball/system/mac-readers')
  const keys: MacModule = require('../../src/desktop-voice/keys/mac-input')
  return keys.createMacVoiceInput({ ...readers, globalShortcut, screen, onKey })
}
