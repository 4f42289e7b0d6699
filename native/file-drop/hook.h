/* The parts of OrvoFileDropHook.dll. */
#include <windows.h>

#define MAX_EXTENSION_LIST 4096

typedef struct {
  UINT fileCount;
  ULONGLONG totalBytes;
  /* The elements of a JSON list, in UTF-8: "pdf","docx" */
  char extensions[MAX_EXTENSION_LIST];
} Drag;

typedef enum { DRAG_NONE, DRAG_UNDECIDED, DRAG_FOUND } DragVerdict;

/* selection.c: the files that are being dragged from this point, as a list that ends with an empty name. The caller
   gives it to free(). */
DragVerdict findDraggedFiles(POINT pressed, WCHAR **paths);

/* config.c: FALSE when the client does not want to hear of these files. */
BOOL describeWantedDrag(const WCHAR *paths, Drag *drag);

/* report.c: one drag at a time. */
void reportDragStart(DWORD clientId, const Drag *drag, POINT cursor);
void reportDragEnd(DWORD clientId);
