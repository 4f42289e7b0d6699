/* Follows the left mouse button. Every mouse event of the desktop waits for the hook, so the hook only passes it on to
   a second thread, which asks the shell and tells the client. */
#include "hook.h"
#include <objbase.h>
#include <shellscalingapi.h>
#include <stdlib.h>

#define NO_HOOK 5
#define LOOK_INTERVAL_MS 50
/* The shell may need a moment to begin its drag. */
#define MAX_LOOKS 20

static DWORD clientId, watcherId;

static LRESULT CALLBACK onMouse(int code, WPARAM message, LPARAM details) {
  if (code == HC_ACTION && (message == WM_LBUTTONDOWN || message == WM_LBUTTONUP)) {
    POINT point = ((MSLLHOOKSTRUCT *)details)->pt;
    PostThreadMessageW(watcherId, WM_APP + message, point.x, point.y);
  }
  return CallNextHookEx(NULL, code, message, details);
}

/* Windows answers for the physical button. */
static BOOL isButtonDown(void) {
  return GetAsyncKeyState(GetSystemMetrics(SM_SWAPBUTTON) ? VK_RBUTTON : VK_LBUTTON) < 0;
}

/* Returns whether this press needs another look. */
static BOOL lookForDrag(POINT pressed, int *looks) {
  POINT cursor;
  if (!GetPhysicalCursorPos(&cursor)) return FALSE;
  BOOL hasMoved = labs(cursor.x - pressed.x) > GetSystemMetrics(SM_CXDRAG) ||
                  labs(cursor.y - pressed.y) > GetSystemMetrics(SM_CYDRAG);
  if (!hasMoved) return TRUE;

  WCHAR *paths = NULL;
  Drag drag;
  DragVerdict verdict = findDraggedFiles(pressed, &paths);
  if (verdict == DRAG_FOUND && describeWantedDrag(paths, &drag)) reportDragStart(clientId, &drag, cursor);
  free(paths);
  return verdict == DRAG_UNDECIDED && ++*looks < MAX_LOOKS;
}

/* The timer runs only while the button is down. It also notices a release that the hook has missed. */
static DWORD WINAPI followPresses(void *ready) {
  MSG message;
  POINT pressed = {0};
  UINT_PTR timer = 0;
  BOOL isLooking = FALSE;
  int looks = 0;
  CoInitializeEx(NULL, COINIT_APARTMENTTHREADED);
  PeekMessageW(&message, NULL, 0, 0, PM_NOREMOVE); /* makes the queue */
  SetEvent(ready);

  while (GetMessageW(&message, NULL, 0, 0) > 0) {
    BOOL isTick = message.message == WM_TIMER && !message.hwnd;
    if (message.message == WM_APP + WM_LBUTTONDOWN) {
      reportDragEnd(clientId);
      pressed = (POINT){(LONG)message.wParam, (LONG)message.lParam};
      isLooking = TRUE;
      looks = 0;
      timer = SetTimer(NULL, timer, LOOK_INTERVAL_MS, NULL);
    } else if (message.message == WM_APP + WM_LBUTTONUP || (isTick && !isButtonDown())) {
      KillTimer(NULL, timer);
      timer = 0;
      isLooking = FALSE;
      reportDragEnd(clientId);
    } else if (isTick) {
      isLooking = isLooking && lookForDrag(pressed, &looks);
    } else {
      DispatchMessageW(&message);
    }
  }
  return 0;
}

/* Returns the exit code, when the client has ended. */
__declspec(dllexport) int WatchDrags(HANDLE client, DWORD id) {
  clientId = id;
  /* The hook's points are in device pixels. Otherwise Windows would scale the other calls' points on a second display. */
  SetProcessDpiAwareness(PROCESS_PER_MONITOR_DPI_AWARE);
  HANDLE ready = CreateEventW(NULL, TRUE, FALSE, NULL);
  if (!ready || !CreateThread(NULL, 0, followPresses, ready, 0, &watcherId)) return NO_HOOK;
  WaitForSingleObject(ready, INFINITE);
  HHOOK hook = SetWindowsHookExW(WH_MOUSE_LL, onMouse, GetModuleHandleW(NULL), 0);
  if (!hook) return NO_HOOK;

  MSG message;
  while (MsgWaitForMultipleObjects(1, &client, FALSE, INFINITE, QS_ALLINPUT) == WAIT_OBJECT_0 + 1)
    while (PeekMessageW(&message, NULL, 0, 0, PM_REMOVE)) DispatchMessageW(&message);
  UnhookWindowsHookEx(hook);
  return 0;
}
