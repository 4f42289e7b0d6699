/* OrvoFileDropInjector.exe --watch --parent-pid=ID: watches the desktop for file drags until that process ends.
   The hook library is loaded into this process alone, so that no fault in it can take the user's desktop down. */
#include <windows.h>
#include <stdlib.h>
#include <string.h>

#define PARENT_OPTION "--parent-pid="

enum { BAD_ARGUMENTS = 2, NO_PARENT, NO_LIBRARY };

typedef int (*WatchDrags)(HANDLE client, DWORD clientId);

int main(int count, char **arguments) {
  if (count != 3 || strcmp(arguments[1], "--watch") || strncmp(arguments[2], PARENT_OPTION, strlen(PARENT_OPTION)))
    return BAD_ARGUMENTS;
  DWORD clientId = strtoul(arguments[2] + strlen(PARENT_OPTION), NULL, 10);
  HANDLE client = OpenProcess(SYNCHRONIZE, FALSE, clientId);
  if (!client) return NO_PARENT;

  DWORD places = LOAD_LIBRARY_SEARCH_APPLICATION_DIR | LOAD_LIBRARY_SEARCH_SYSTEM32;
  HMODULE hook = LoadLibraryExW(L"OrvoFileDropHook.dll", NULL, places);
  WatchDrags watchDrags = hook ? (WatchDrags)(void *)GetProcAddress(hook, "WatchDrags") : NULL;
  return watchDrags ? watchDrags(client, clientId) : NO_LIBRARY;
}
