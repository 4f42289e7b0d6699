/* Tells the client's message window of a drag. The drag's named event exists from before its start until its end. */
#include "hook.h"
#include <stdio.h>
#include <string.h>
#include <wincrypt.h>

#define WINDOW_CLASS L"TarnOrvoDeskFileDropMessageClass"
#define COPYDATA_DRAG_START 0x0200
#define COPYDATA_DRAG_END 0x0201
#define SEND_LIMIT_MS 1000
#define MAX_JSON (MAX_EXTENSION_LIST + 512)

static HANDLE stateEvent;
static char stateEventName[64];

/* Another client, of another profile, has a window of the same class. */
static HWND windowOf(DWORD clientId) {
  HWND window = NULL;
  DWORD ownerId = 0;
  while (ownerId != clientId && (window = FindWindowExW(HWND_MESSAGE, window, WINDOW_CLASS, NULL)))
    GetWindowThreadProcessId(window, &ownerId);
  return window;
}

static void sendJson(DWORD clientId, ULONG_PTR kind, const char *json) {
  char text[2 * MAX_JSON];
  DWORD length = sizeof text, form = CRYPT_STRING_BASE64 | CRYPT_STRING_NOCRLF;
  HWND window = windowOf(clientId);
  if (!window || !CryptBinaryToStringA((const BYTE *)json, strlen(json), form, text, &length)) return;
  COPYDATASTRUCT data = {kind, length, text};
  SendMessageTimeoutW(window, WM_COPYDATA, 0, (LPARAM)&data, SMTO_ABORTIFHUNG, SEND_LIMIT_MS, NULL);
}

void reportDragStart(DWORD clientId, const Drag *drag, POINT cursor) {
  static unsigned dragNumber;
  char json[MAX_JSON];
  snprintf(stateEventName, sizeof stateEventName, "OrvoFileDrop.%lu.%u", GetCurrentProcessId(), ++dragNumber);
  stateEvent = CreateEventA(NULL, TRUE, FALSE, stateEventName);
  if (!stateEvent) return;
  snprintf(json, sizeof json,
           "{\"type\":\"start\",\"protocolVersion\":1,\"stateEvent\":\"%s\",\"exts\":[%s],\"fileCount\":%u,"
           "\"totalBytes\":%llu,\"cursor\":{\"x\":%ld,\"y\":%ld,\"coordinateSpace\":\"physical\"}}",
           stateEventName, drag->extensions, drag->fileCount, drag->totalBytes, cursor.x, cursor.y);
  sendJson(clientId, COPYDATA_DRAG_START, json);
}

void reportDragEnd(DWORD clientId) {
  char json[MAX_JSON];
  if (!stateEvent) return;
  CloseHandle(stateEvent);
  stateEvent = NULL;
  snprintf(json, sizeof json, "{\"type\":\"end\",\"protocolVersion\":1,\"stateEvent\":\"%s\"}", stateEventName);
  sendJson(clientId, COPYDATA_DRAG_END, json);
}
