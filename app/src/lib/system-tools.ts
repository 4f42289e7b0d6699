/**
 * Where the operating system's own programs lie. They are always started by absolute path:
 * Windows looks for a bare name in the current folder first, which may be the user's downloads.
 */
import path from 'node:path'

const MACOS_TOOLS = {
  hdiutil: '/usr/bin/hdiutil',
  ioreg: '/usr/sbin/ioreg',
  killall: '/usr/bin/killall',
  lsof: '/usr/sbin/lsof',
  lsregister:
    '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister',
  pluginkit: '/usr/bin/pluginkit',
  plutil: '/usr/bin/plutil',
  open: '/usr/bin/open',
  osascript: '/usr/bin/osascript',
  ps: '/bin/ps',
  rm: '/bin/rm',
  screencapture: '/usr/sbin/screencapture',
}

export function windowsTool(
  name: 'netstat.exe' | 'reg.exe' | 'taskkill.exe' | 'tasklist.exe',
  env: NodeJS.ProcessEnv = process.env,
) {
  return path.win32.join(env.SystemRoot || 'C:\\Windows', 'System32', name)
}

export function macTool(name: keyof typeof MACOS_TOOLS) {
  return MACOS_TOOLS[name]
}
