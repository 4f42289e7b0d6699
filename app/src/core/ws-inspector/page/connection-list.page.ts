/** The connections: as entries of the filter's choice, and as buttons beside the table. */
import { byId, element } from './elements.page'
import { formatTime, type KnownConnection } from './view'

const STATE_LABELS: Record<string, string> = {
  connecting: '连接中',
  open: '已连接',
  error: '错误',
  closed: '已断开',
  expired: '历史记录',
}

export function createConnectionList(onChoose: () => void) {
  const choice = byId<HTMLSelectElement>('connection')
  const list = byId('connections')
  let shown = ''

  // The entries are rebuilt only when their data differs, but the pressed button is set anew each
  // time, because the choice can change while the connections stay the same.
  return function show(connections: KnownConnection[]) {
    // Building the same entries again would close the open choice and take the focus from a button.
    const content = JSON.stringify(connections)
    if (content !== shown) rebuild(connections)
    shown = content
    for (const button of list.querySelectorAll('button')) {
      button.ariaPressed = String(button.value === choice.value)
    }
  }

  function rebuild(connections: KnownConnection[]) {
    const chosen = choice.value
    const entries = connections.map(({ id, state }) => new Option(`#${id} ${state}`, id))
    choice.replaceChildren(new Option('全部连接', ''), ...entries)
    // Replacing the options loses the selection. It's restored if that connection is still listed;
    // otherwise the choice falls back to all connections, as an unknown value would leave the box
    // with nothing selected.
    choice.value = connections.some(({ id }) => id === chosen) ? chosen : ''
    list.replaceChildren(...connections.map(makeButton))
  }

  function makeButton(connection: KnownConnection) {
    const { id, state, url, openedAt, createdAt, closedAt, code, reason, error } = connection
    const lines = [
      url,
      `建立 ${formatTime(openedAt ?? createdAt)}`,
      closedAt ? `断开 ${formatTime(closedAt)} · ${code}` : '',
      reason || error,
    ]
    const button = element(
      'button',
      { type: 'button', value: id, className: state },
      element('strong', { textContent: `#${id} · ${STATE_LABELS[state] ?? state}` }),
      ...lines.filter(Boolean).map(textContent => element('small', { textContent })),
    )
    button.addEventListener('click', () => {
      // Setting the value by script fires no input event, so the callback has to be called as
      // well.
      choice.value = id
      onChoose()
    })
    return button
  }
}
