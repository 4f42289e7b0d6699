/* Asks the shell, from outside, which files are selected in the folder view where the button went down. */
#define COBJMACROS
#include "hook.h"
#include <exdisp.h>
#include <shlobj.h>
#include <stdlib.h>

static HWND folderViewOf(HWND window) {
  WCHAR name[32];
  for (; window; window = GetAncestor(window, GA_PARENT))
    if (GetClassNameW(window, name, ARRAYSIZE(name)) && !lstrcmpW(name, L"SHELLDLL_DefView")) return window;
  return NULL;
}

static WCHAR *copyPaths(HDROP drop) {
  UINT count = DragQueryFileW(drop, 0xFFFFFFFF, NULL, 0);
  size_t size = 1, used = 0;
  for (UINT index = 0; index < count; index++) size += DragQueryFileW(drop, index, NULL, 0) + 1;
  WCHAR *paths = calloc(size, sizeof(WCHAR));
  for (UINT index = 0; paths && index < count; index++)
    used += DragQueryFileW(drop, index, paths + used, size - used) + 1;
  return paths;
}

/* NULL unless the shell window shows this view and its selection consists of files. Releases the shell window. */
static WCHAR *selectionIn(IDispatch *shellWindow, HWND folderView) {
  IServiceProvider *services = NULL;
  IShellBrowser *browser = NULL;
  IShellView *view = NULL;
  IDataObject *selection = NULL;
  HWND shown = NULL;
  FORMATETC format = {CF_HDROP, NULL, DVASPECT_CONTENT, -1, TYMED_HGLOBAL};
  STGMEDIUM medium;
  WCHAR *paths = NULL;

  if (SUCCEEDED(IDispatch_QueryInterface(shellWindow, &IID_IServiceProvider, (void **)&services)) &&
      SUCCEEDED(IServiceProvider_QueryService(services, &SID_STopLevelBrowser, &IID_IShellBrowser, (void **)&browser)) &&
      SUCCEEDED(IShellBrowser_QueryActiveShellView(browser, &view)) &&
      SUCCEEDED(IShellView_GetWindow(view, &shown)) && shown == folderView &&
      SUCCEEDED(IShellView_GetItemObject(view, SVGIO_SELECTION, &IID_IDataObject, (void **)&selection)) &&
      SUCCEEDED(IDataObject_GetData(selection, &format, &medium))) {
    paths = copyPaths(medium.hGlobal);
    ReleaseStgMedium(&medium);
  }
  if (selection) IDataObject_Release(selection);
  if (view) IShellView_Release(view);
  if (browser) IShellBrowser_Release(browser);
  if (services) IServiceProvider_Release(services);
  IDispatch_Release(shellWindow);
  return paths;
}

/* Looks through the folder windows, and then at the desktop. */
static WCHAR *selectionOf(HWND folderView) {
  IShellWindows *all;
  if (FAILED(CoCreateInstance(&CLSID_ShellWindows, NULL, CLSCTX_LOCAL_SERVER, &IID_IShellWindows, (void **)&all)))
    return NULL;
  WCHAR *paths = NULL;
  IDispatch *window;
  VARIANT index = {0}, empty = {0};
  long count = 0, handle;
  V_VT(&index) = VT_I4;
  IShellWindows_get_Count(all, &count);
  for (; !paths && V_I4(&index) < count; V_I4(&index)++)
    if (IShellWindows_Item(all, index, &window) == S_OK) paths = selectionIn(window, folderView);
  if (!paths && IShellWindows_FindWindowSW(all, &empty, &empty, SWC_DESKTOP, &handle, SWFO_NEEDDISPATCH, &window) == S_OK)
    paths = selectionIn(window, folderView);
  IShellWindows_Release(all);
  return paths;
}

DragVerdict findDraggedFiles(POINT pressed, WCHAR **paths) {
  HWND folderView = folderViewOf(WindowFromPhysicalPoint(pressed));
  if (!folderView) return DRAG_NONE;

  /* A selection frame or a scroll bar captures the mouse inside the view; a drag captures it in a window of its own. */
  GUITHREADINFO thread = {.cbSize = sizeof thread};
  if (!GetGUIThreadInfo(GetWindowThreadProcessId(folderView, NULL), &thread)) return DRAG_NONE;
  if (!thread.hwndCapture || folderViewOf(thread.hwndCapture)) return DRAG_UNDECIDED;

  *paths = selectionOf(folderView);
  return *paths ? DRAG_FOUND : DRAG_NONE;
}
