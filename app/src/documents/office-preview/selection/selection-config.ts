/** The toolbar's menu and labels as the owner page sends them. One bad entry refuses the whole. */
import { fieldsOf } from '../../../lib/values'
import type { SelectionAction, SelectionConfig } from './records'

/**
 * Checks what the owner page sent, whose shape is unknown, and builds the toolbar's configuration
 * from it, or returns undefined. The actions come from the menu for the view's extension, the
 * labels are copied by known names, and the view's own facts are added. The mark shows where the
 * user's instruction goes in the first action's prompt.
 */
export const INSTRUCTION_MARK = '{userInstruction}'

const MAX_ACTIONS = 16
const MAX_ACTION_LABEL = 32
const MAX_PROMPT = 20_000
const MAX_LABEL = 300
const REQUIRED_LABELS = [
  'toolbar',
  'close',
  'placeholder',
  'cancel',
  'stop',
  'submit',
  'loading',
  'pendingBackend',
  'unavailable',
  'done',
  'failed',
  'cancelled',
  'stale',
]
const OPTIONAL_LABELS = ['tooManyCells', 'tooMuchText', 'notLoaded', 'unsupported', 'retry', 'busy']

type ViewFacts = Required<Pick<SelectionConfig, 'extension' | 'kind' | 'theme' | 'active'>>

export function normalizeSelectionConfig(
  input: unknown,
  view: ViewFacts,
): SelectionConfig | undefined {
  const given = fieldsOf(input)
  // Menus for other extensions are not looked at, so a fault in one of them refuses nothing here.
  const actions = readActions(fieldsOf(given.menus)[view.extension])
  const labels = readLabels(given.labels)
  if (!actions || !labels) return
  // A flag is on for a literal true alone; the string 'true' or the number 1 leaves it off.
  return {
    actions,
    labels,
    ...view,
    supportsImageSelection: given.supportsImageSelection === true,
    requiresLogin: given.requiresLogin === true,
    supportsSelectionAnalytics: given.supportsSelectionAnalytics === true,
  }
}

function readActions(menu: unknown): SelectionAction[] | undefined {
  if (!Array.isArray(menu) || menu.length === 0 || menu.length > MAX_ACTIONS) return
  const actions: SelectionAction[] = []
  for (const entry of menu) {
    const { label, prompt } = fieldsOf(entry)
    if (!isText(label, MAX_ACTION_LABEL) || !isText(prompt, MAX_PROMPT)) return
    if (!label.trim() || !prompt.trim() || actions.some(other => other.label === label)) return
    // 'Do: {userInstruction}.' splits into two pieces, so it has one mark. The first action needs
    // exactly one, the others none.
    const marks = prompt.split(INSTRUCTION_MARK).length - 1
    if (marks !== (actions.length === 0 ? 1 : 0)) return
    actions.push({ label, prompt })
  }
  return actions
}

function readLabels(input: unknown): SelectionConfig['labels'] | undefined {
  const given = fieldsOf(input)
  const isUsable = (name: string) => given[name] !== '' && isText(given[name], MAX_LABEL)
  if (!REQUIRED_LABELS.every(isUsable)) return
  // An optional label that is missing, empty or too long is left out, while the same fault in a
  // required one refuses the configuration.
  const names = [...REQUIRED_LABELS, ...OPTIONAL_LABELS.filter(isUsable)]
  return Object.fromEntries(names.map(name => [name, given[name] as string]))
}

/**
 * An empty string passes, so callers that need content test for it themselves.
 */
export function isText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength
}
