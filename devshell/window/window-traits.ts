/** A window's settings that only the operating system acts on. devshell remembers them, so that tests can read them. */
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron'

export function createTraits(options: BrowserWindowConstructorOptions) {
  const traits = {
    title: options.title ?? '',
    opacity: options.opacity ?? 1,
    alwaysOnTop: options.alwaysOnTop ?? false,
    focusable: options.focusable ?? true,
    resizable: options.resizable ?? true,
    movable: options.movable ?? true,
    hasShadow: options.hasShadow ?? true,
    enabled: true,
    visibleOnAllWorkspaces: false,
  }
  const get =
    <Name extends keyof typeof traits>(name: Name) =>
    () =>
      traits[name]
  const set =
    <Name extends keyof typeof traits>(name: Name) =>
    (value: (typeof traits)[Name]) => {
      traits[name] = value
    }

  return {
    isSimpleFullScreen: () => false, // there is no setSimpleFullScreen
    getTitle: get('title'),
    setTitle: set('title'),
    getOpacity: get('opacity'),
    setOpacity: set('opacity'),
    isAlwaysOnTop: get('alwaysOnTop'),
    setAlwaysOnTop: set('alwaysOnTop'),
    isFocusable: get('focusable'),
    setFocusable: set('focusable'),
    isResizable: get('resizable'),
    setResizable: set('resizable'),
    isMovable: get('movable'),
    setMovable: set('movable'),
    hasShadow: get('hasShadow'),
    setHasShadow: set('hasShadow'),
    isEnabled: get('enabled'),
    setEnabled: set('enabled'),
    isVisibleOnAllWorkspaces: get('visibleOnAllWorkspaces'),
    setVisibleOnAllWorkspaces: set('visibleOnAllWorkspaces'),

    // Electron has no getters for these, and devshell has no menu bar and nothing that flashes.
    flashFrame() {},
    setMenu() {},
    removeMenu() {},
  } satisfies Partial<BrowserWindow>
}
