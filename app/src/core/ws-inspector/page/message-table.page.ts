/** The table of messages. A row is made once and then kept, so that new traffic is cheap and takes no focus away. */
import type { MessageRecord } from '../records'
import { byId, element } from './elements.page'
import { formatTime } from './view'

/** Within this distance of the end the table sticks to it. */
const FOLLOW_DISTANCE = 4
const DIRECTIONS = {
  send: { arrow: '↑', label: '发送' },
  receive: { arrow: '↓', label: '接收' },
}
/** More than the widest column can show; laying out a whole file for each row would stall the page. */
const MAX_SHOWN_LENGTH = 1000

export function createMessageTable(onSelect: (sequence: number) => void) {
  const container = byId('table-scroll')
  const body = byId('rows')
  const rows = new Map<number, HTMLElement>()

  return {
    isAtBottom: () =>
      container.scrollHeight - container.scrollTop - container.clientHeight <= FOLLOW_DISTANCE,

    /** Takes the messages by rising sequence. */
    show(messages: MessageRecord[], follow: boolean) {
      const wanted = new Set(messages.map(({ sequence }) => sequence))
      for (const [sequence, row] of rows) {
        if (wanted.has(sequence)) continue
        row.remove()
        rows.delete(sequence)
      }
      let next: HTMLElement | null = null
      for (const message of messages.toReversed()) {
        next = rows.get(message.sequence) ?? body.insertBefore(addRow(message), next)
      }
      // Otherwise Chromium's scroll anchoring keeps the rows in view where they are.
      if (follow) container.scrollTop = container.scrollHeight
    },

    highlight(sequence: number | undefined) {
      body.querySelector('.selected')?.classList.remove('selected')
      if (sequence) rows.get(sequence)?.classList.add('selected')
    },

    reveal: (sequence: number) => rows.get(sequence)?.scrollIntoView({ block: 'nearest' }),
  }

  function addRow(message: MessageRecord): HTMLElement {
    const { sequence, direction, method, type } = message
    const { arrow, label } = DIRECTIONS[direction]
    const texts = [message.raw, `${message.bytes} B`, formatTime(message.at)]
    const row = element(
      'tr',
      { tabIndex: 0, ariaLabel: `消息 ${sequence} ${method || type}` },
      element('td', { className: direction, textContent: arrow, title: label, ariaLabel: label }),
      ...texts.map(title =>
        element('td', { title, textContent: title.slice(0, MAX_SHOWN_LENGTH) }),
      ),
    )
    row.addEventListener('click', () => onSelect(sequence))
    row.addEventListener('keydown', event => {
      if (event.key !== 'Enter' && event.key !== ' ') return
      event.preventDefault()
      onSelect(sequence)
    })
    rows.set(sequence, row)
    return row
  }
}
