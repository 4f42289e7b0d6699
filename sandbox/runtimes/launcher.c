/* Runs COMMAND with this program's own path and its arguments, and ends with its exit code. */
#include <windows.h>

static wchar_t self[MAX_PATH * 4], line[32768 + MAX_PATH * 8];

/* The command line after the program's name, which may be quoted. */
static const wchar_t *arguments(void) {
  const wchar_t *at = GetCommandLineW();
  for (BOOL quoted = FALSE; *at && (quoted || *at != L' '); at++)
    if (*at == L'"') quoted = !quoted;
  return at;
}

int main(void) {
  GetModuleFileNameW(NULL, self, ARRAYSIZE(self));
  const wchar_t *parts[] = {COMMAND, L" \"", self, L"\"", arguments()};
  for (unsigned i = 0; i < ARRAYSIZE(parts); i++) lstrcatW(line, parts[i]);

  SetEnvironmentVariableW(L"DEVSHELL_PACKAGED", NULL); /* or Node.js takes itself for the client */
  STARTUPINFOW start = {.cb = sizeof start, .dwFlags = STARTF_USESTDHANDLES};
  start.hStdInput = GetStdHandle(STD_INPUT_HANDLE);
  start.hStdOutput = GetStdHandle(STD_OUTPUT_HANDLE);
  start.hStdError = GetStdHandle(STD_ERROR_HANDLE);
  PROCESS_INFORMATION child;
  if (!CreateProcessW(NULL, line, NULL, NULL, TRUE, 0, NULL, NULL, &start, &child)) return 127;

  DWORD code = 1;
  WaitForSingleObject(child.hProcess, INFINITE);
  GetExitCodeProcess(child.hProcess, &code);
  return (int)code;
}
