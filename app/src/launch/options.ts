/**
 * Every option of the client's command line, and every purpose that a launch can name. Whatever reads or writes a
 * command line takes the names from here. The installer, other programs and shortcuts on users' computers know them
 * too, so a name never changes. The short commands load this file as well: it imports nothing.
 *
 * A launch can also bring a link, which stands alone: see `share-open/share-link.ts` and
 * `system-share/system-share-intent.ts`.
 */
export const OPTIONS = {
  /** Starts the client without showing its main window. Windows only. */
  background: '--background',
  /** What the launch is for: one of `LAUNCH_INTENTS`. */
  launchIntent: '--launch-intent',

  /** The installer has the runtimes deployed before the first start; no window opens. */
  prewarmResources: '--prewarm-resources',
  /** Beside `--prewarm-resources`: creates the device identity too, and reports that in the file of this path. */
  installIdentityResult: '--install-identity-result',
  /** The installer has the device identity created; the exit code is the result. */
  initDeviceIdentity: '--init-device-identity',

  /** Answers a local program's request, given as JSON, with one line that holds this device's identity. */
  orvodeskProxy: '--orvodesk-proxy',
  /** Hands over the user's login, encrypted for this device, without telling how the import ends. */
  importLogin: '--import-qt',
  /** Imports the login that comes on standard input, and prints the result. */
  importLoginStrict: '--import-qt-strict',
  /** With this, the command `--import-qt-strict` starts the desktop client that does the import. */
  importLoginStrictHost: '--import-qt-strict-host',
  /** Accepted beside `--import-qt-strict`, which waits for the result in any case. */
  waitResult: '--wait-result',

  /** The local files that the workspace's pages may read from now on, as JSON in base64. */
  grantFilesPayload: '--grant-files-payload',
  /** Files and a text for the workspace's input box, as JSON in base64. */
  fileAttachPayload: '--file-attach-payload',
  /** Announces the paths that the Send To menu of Windows appends, after a `--`. */
  fileAttachPaths: '--file-attach-paths',
  /** Shows or hides the card that takes dropped files: `show` or `hide`. */
  fileDropAction: '--file-drop-action',
  /** One file for that card; may be repeated. */
  fileDropPath: '--file-drop-path',
  /** A drag of files has started, as the drag hook of Windows reports it. */
  dragStarted: '/mdsp',
  /** The drag has ended. */
  dragEnded: '/mdep',

  /** Which item of the share menu of Windows the user has chosen. */
  systemShareEntry: '--system-share-entry',
  /** What the user shares through it, as JSON in base64. */
  systemSharePayload: '--system-share-payload',

  /** The id under which an image viewer has an image ready for quick chat. */
  imageHandoffRequest: '--image-handoff-request',
  /** The id of such a request that the viewer withdraws. */
  imageHandoffCancel: '--image-handoff-cancel',
  /** The id of the viewer. */
  imageHandoffSource: '--image-handoff-source',
  /** A number that the viewer raises with each launch, so that an overtaken request can be recognised. */
  imageHandoffSequence: '--image-handoff-sequence',

  /** Developers only: the folder of this instance's profile. */
  userDataDir: '--orvodesk-user-data-dir',
  /** Developers only: the address of this instance's core. */
  coreAddr: '--orvodesk-core-addr',
  /** Developers only: the folder of this instance's state. */
  stateDir: '--orvodesk-state-dir',
  /** Developers only: gives this instance a device identity of its own. */
  deviceNamespace: '--orvodesk-device-namespace',
  /** Developers only: which numbered icon this instance shows in the Dock of macOS. */
  dockSlot: '--orvodesk-dock-slot',
  /** Test builds only: the folder with scripts that replace the client's own. */
  jsOverride: '--orvo-js-override',
} as const

/** The values of `--launch-intent`. */
export const LAUNCH_INTENTS = {
  /** Opens the main window. */
  mainWindow: 'invoke_client_big',
  /** Opens quick chat, which launches call the small window. */
  smallWindow: 'invoke_client_small',
  /** Opens the image whose path or address follows after a `--`. */
  imageEdit: 'image-edit',
  /** Opens the documents whose paths follow after a `--`. */
  documentOpen: 'document-open',
  /** Puts files into the workspace's input box. */
  fileAttach: 'file-attach',
  /** Shows or hides the card that takes dropped files. */
  fileDrop: 'file-drop',
  /** Lets the workspace's pages read local files. */
  grantLocalFiles: 'grant-local-files',
  /** Brings what the user shares through the share menu of Windows. */
  systemShare: 'system-share',
} as const

/** With these, developers run several clients side by side. The commands for other programs accept them too. */
export const INSTANCE_OPTIONS: readonly string[] = [
  OPTIONS.userDataDir,
  OPTIONS.coreAddr,
  OPTIONS.stateDir,
  OPTIONS.deviceNamespace,
]
