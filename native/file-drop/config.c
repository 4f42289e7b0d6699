/* Holds a drag against the client's configuration: one line of compact JSON, read anew for each drag. */
#include "hook.h"
#include <shlwapi.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#define CONFIG_FROM_PROGRAM L"\\..\\..\\file-drop-config-v1.json"
#define MAX_CONFIG_BYTES 65536
#define MAX_EXTENSION 64
/* From 1601 to 1970. */
#define EPOCH_OFFSET_MS 11644473600000ULL

static BOOL readConfig(char *text) {
  static WCHAR path[32768];
  DWORD room = ARRAYSIZE(path) - ARRAYSIZE(CONFIG_FROM_PROGRAM), size = 0;
  DWORD length = GetModuleFileNameW(NULL, path, room);
  if (!length || length >= room) return FALSE;
  lstrcatW(path, CONFIG_FROM_PROGRAM);
  /* The client may replace the file meanwhile. */
  HANDLE file = CreateFileW(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_DELETE, NULL, OPEN_EXISTING, 0, NULL);
  if (file == INVALID_HANDLE_VALUE) return FALSE;
  BOOL isRead = ReadFile(file, text, MAX_CONFIG_BYTES, &size, NULL);
  CloseHandle(file);
  text[size] = 0;
  return isRead;
}

static ULONGLONG numberAfter(const char *config, const char *key) {
  const char *place = strstr(config, key);
  return place ? strtoull(place + strlen(key), NULL, 10) : 0;
}

static ULONGLONG nowInMs(void) {
  FILETIME time;
  GetSystemTimeAsFileTime(&time);
  return ((ULONGLONG)time.dwHighDateTime << 32 | time.dwLowDateTime) / 10000 - EPOCH_OFFSET_MS;
}

/* In lower case and between quotation marks, which no file name can hold. */
static BOOL quoteExtension(const WCHAR *path, char *quoted, int size) {
  const WCHAR *dot = PathFindExtensionW(path);
  WCHAR extension[MAX_EXTENSION + 3] = L"\"";
  if (!*dot || dot == PathFindFileNameW(path) || lstrlenW(dot) > MAX_EXTENSION) return FALSE;
  lstrcatW(lstrcatW(extension, dot + 1), L"\"");
  return WideCharToMultiByte(CP_UTF8, 0, CharLowerW(extension), -1, quoted, size, NULL, NULL) > 0;
}

static BOOL addFile(Drag *drag, const WCHAR *path, const char *allowed) {
  char quoted[4 * MAX_EXTENSION];
  WIN32_FILE_ATTRIBUTE_DATA file;
  if (!quoteExtension(path, quoted, sizeof quoted) || !strstr(allowed, quoted)) return FALSE;
  if (!GetFileAttributesExW(path, GetFileExInfoStandard, &file) || file.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY)
    return FALSE;
  drag->fileCount++;
  drag->totalBytes += (ULONGLONG)file.nFileSizeHigh << 32 | file.nFileSizeLow;
  if (strstr(drag->extensions, quoted)) return TRUE;
  size_t used = strlen(drag->extensions), room = sizeof drag->extensions - used;
  return (size_t)snprintf(drag->extensions + used, room, "%s%s", used ? "," : "", quoted) < room;
}

BOOL describeWantedDrag(const WCHAR *paths, Drag *drag) {
  static char config[MAX_CONFIG_BYTES + 1];
  if (!readConfig(config) || !strstr(config, "\"enabled\":true")) return FALSE;
  if (nowInMs() >= numberAfter(config, "\"configExpiresAt\":")) return FALSE;
  ULONGLONG maxFileCount = numberAfter(config, "\"maxFileCount\":");
  ULONGLONG maxTotalBytes = numberAfter(config, "\"maxTotalBytes\":");
  char *allowed = strchr(config, '['), *end = strrchr(config, ']'); /* the only list */
  if (!allowed || !end) return FALSE;
  *end = 0;

  *drag = (Drag){0};
  for (const WCHAR *path = paths; *path; path += lstrlenW(path) + 1)
    if (!addFile(drag, path, allowed)) return FALSE;
  return drag->fileCount && (!maxFileCount || drag->fileCount <= maxFileCount) &&
         (!maxTotalBytes || drag->totalBytes <= maxTotalBytes);
}
