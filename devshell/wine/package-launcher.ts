/** The C source of an installation's executable on a real Windows: it runs the client in devshell and ends with it. */
import type { Windows } from './windows.ts'

export function packageLauncherSource(windows: Windows, register: string, script: string): string {
  const quoted = (file: string) => `"${windows.path(file)}" `
  const node = `${quoted(windows.node)}--require ${quoted(register)}`
  return `#include <windows.h>
#include <shlwapi.h>

int wmain(void) {
  static WCHAR self[32768], command[32768];
  GetModuleFileNameW(NULL, self, 32768);
  SetEnvironmentVariableW(L"DEVSHELL_PACKAGED", self);
  lstrcpyW(command, L${JSON.stringify(node)});
  if (!GetEnvironmentVariableW(L"ELECTRON_RUN_AS_NODE", NULL, 0))
    lstrcatW(command, L${JSON.stringify(quoted(script))});
  lstrcatW(command, PathGetArgsW(GetCommandLineW()));

  STARTUPINFOW startup;
  PROCESS_INFORMATION client;
  DWORD code = 1;
  GetStartupInfoW(&startup);
  if (!CreateProcessW(NULL, command, NULL, NULL, TRUE, 0, NULL, NULL, &startup, &client)) return 1;
  WaitForSingleObject(client.hProcess, INFINITE);
  GetExitCodeProcess(client.hProcess, &code);
  return code;
}
`
}
