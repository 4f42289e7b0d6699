/** The names that the client, the build and the programs in `native/file-drop` agree on. */

export const FILE_DROP_WINDOW_CLASS = 'TarnOrvoDeskFileDropMessageClass'
export const NATIVE_FOLDER = 'file-drop-native'
export const INJECTOR_FILENAME = 'OrvoFileDropInjector.exe'
export const HOOK_FILENAME = 'OrvoFileDropHook.dll'
export const FILE_DROP_CONFIG_FILENAME = 'file-drop-config-v1.json'
