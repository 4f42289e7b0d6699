/** Turns what the workspace page says about a task into a notification that fits the screen. */

const TITLE_TOTAL_MAX = 35
const BODY_PART_MAX = 80

export interface TaskNotice {
  title?: string
  outcome?: string
  /** What the task produced. */
  artifacts?: string
  sessionKey?: string
  sessionId?: string
  runId?: string
  agentId?: string
  projectId?: string
}

/** The same for every notification about one run. */
export function buildCid({ sessionKey, sessionId, runId }: TaskNotice): string {
  return [sessionKey, sessionId, runId].map(part => part || '').join(':')
}

export function buildContent({ title, outcome, artifacts }: TaskNotice) {
  const product = truncateCJK(trimmed(artifacts), BODY_PART_MAX)
  return {
    title: truncateCJK(trimmed(title), TITLE_TOTAL_MAX),
    body: truncateCJK(trimmed(outcome), BODY_PART_MAX) + (product && `\n📋 产出：${product}`),
  }
}

/** Counts a Chinese character as one. A picture character that the cut would halve is left out whole. */
export function truncateCJK(text: string, max: number): string {
  if (text.length <= max) return text
  return `${text.slice(0, max).replace(/[\uD800-\uDBFF]$/, '')}…`
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}
