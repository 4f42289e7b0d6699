/** The error of a page whose host has ended, and what the user reads then. */
export const EDITOR_GONE = '编辑服务已结束，请从聊天中重新打开编辑器。'
