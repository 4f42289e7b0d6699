/** The inspector page: polls the traffic store and shows its connections, its messages and the selected one. */
import { errorMessage } from '../../../lib/coded-error'
import { parseJson } from '../../../lib/values'
import type { Inspector } from '../channels'
import type { ConnectionRecord, MessageRecord, Snapshot } from '../records'
import { createConnectionList } from './connection-list.page'
import { byId } from './elements.page'
import { createMessageTable } from './message-table.page'
import { offerColumnResizing, offerDetailResizing } from './resizers.page'
import * as inspectorView from './view'

declare const inspector: Inspector

const POLL_INTERVAL_MS = 500

const filters = {
  connection: byId<HTMLSelectElement>('connection'),
  direction: byId<HTMLSelectElement>('direction'),
  search: byId<HTMLInputElement>('search'),
}
const button = byId<HTMLButtonElement>
const table = createMessageTable(select)
const showConnections = createConnectionList(applyFilters)

/**
 * The page's own copy of the retained messages, by rising sequence. `adopt` extends and trims it,
 * so each poll need only bring what is new.
 */
let messages: MessageRecord[] = []
let connections: ConnectionRecord[] = []
let pairs = inspectorView.correlate(messages)
/**
 * Cursor and revision tell the main process what the page already has. Both are taken from each
 * adopted snapshot and sent with the next poll.
 */
let cursor = 0
let revision = -1
/**
 * Held as a sequence, not as a record, so the selection outlives polls and filters. Once its
 * message is dropped, `drawDetail` finds nothing and shows the empty state.
 */
let selected: number | undefined
let formatted = true
let isUnloading = false

offerColumnResizing()
offerDetailResizing()
listenToControls()
void poll()

/**
 * The next poll is scheduled only when this one has ended, so two never overlap and none adopts
 * the same messages twice. A failed one shows a notice and polling goes on.
 */
async function poll() {
  try {
    const snapshot = await inspector.snapshot(cursor, revision)
    if (snapshot) adopt(snapshot)
  } catch (error) {
    showNotice(`读取失败：${errorMessage(error)}`)
  }
  if (!isUnloading) setTimeout(poll, POLL_INTERVAL_MS)
}

function adopt(snapshot: Snapshot) {
  const follow = table.isAtBottom() // arriving rows never pull away a user who reads older ones
  cursor = snapshot.cursor
  revision = snapshot.revision
  connections = snapshot.connections
  // Drops what the store no longer keeps, then appends the new messages. With 5 to 9 held, a first
  // sequence of 7 and new messages 10 and 11, the page is left with 7 to 11.
  messages = messages
    .filter(({ sequence }) => sequence >= snapshot.firstSequence)
    .concat(snapshot.messages)
  byId('statistics').textContent = inspectorView.describeStatistics(snapshot, messages.length)
  render({ follow })
}

function render({ follow }: { follow: boolean }) {
  // This must come before the filters are read: rebuilding the list resets the choice when the
  // chosen connection has gone, and the table has to follow that.
  showConnections(inspectorView.knownConnections(connections, messages))
  button('clear-search').hidden = !filters.search.value
  // Pairs are sought among all messages, not just the visible ones, so the related message is
  // found even when a filter hides it.
  pairs = inspectorView.correlate(messages)
  const visible = inspectorView.filterMessages(messages, {
    connection: filters.connection.value,
    direction: filters.direction.value,
    search: filters.search.value,
  })
  byId('empty').hidden = visible.length > 0
  byId('empty').textContent = messages.length
    ? '没有符合筛选条件的消息。'
    : '等待本地消息。请在业务页面执行操作；此前消息不会补录。'
  table.show(visible, follow)
  // Rows may just have been made or removed, so the highlight and the detail are applied again.
  select(selected)
}

function select(sequence: number | undefined) {
  selected = sequence
  table.highlight(sequence)
  drawDetail()
}

function drawDetail() {
  const message = messages.find(({ sequence }) => sequence === selected)
  const pair = message && pairs.get(message.sequence)
  button('copy').disabled = !message
  button('related').disabled = !pair
  button('format').textContent = formatted ? '显示原文' : '格式化 JSON'
  button('format').ariaPressed = String(formatted)
  const time =
    message && `${inspectorView.formatTime(message.at)} · Unix 时间戳（毫秒）：${message.at}`
  const heading = message && inspectorView.describeMessage(message, pair)
  setText('detail-heading', heading ?? '选择一条消息查看详情')
  setText('detail-time', time ?? '')
  setText('payload', message ? payloadOf(message) : '')
}

function payloadOf({ raw }: MessageRecord): string {
  // Text that doesn't parse gives undefined and is shown as it came, even when formatting is on.
  const parsed = formatted ? parseJson(raw) : undefined
  return parsed === undefined ? raw : JSON.stringify(parsed, null, 2)
}

/** Setting the same text again would drop what the user has marked in it. */
function setText(id: string, text: string) {
  if (byId(id).textContent !== text) byId(id).textContent = text
}

function listenToControls() {
  // Only the user's input fires this event. Code that sets a filter's value itself must call
  // `applyFilters` afterwards.
  for (const filter of Object.values(filters)) filter.addEventListener('input', applyFilters)
  addEventListener('pagehide', () => {
    isUnloading = true
  })
  const actions = {
    'clear-search': clearSearch,
    format: toggleFormat,
    related: showRelated,
    copy: copySelected,
    export: exportAll,
    clear: clearAll,
  }
  for (const [id, act] of Object.entries(actions)) {
    // Awaiting inside the `try` brings errors of both plain and async actions to the notice line.
    button(id).addEventListener('click', async () => {
      try {
        await act()
      } catch (error) {
        showNotice(errorMessage(error))
      }
    })
  }
}

function applyFilters() {
  render({ follow: false })
}

function clearSearch() {
  filters.search.value = ''
  applyFilters()
  filters.search.focus()
}

function toggleFormat() {
  formatted = !formatted
  drawDetail()
}

function showRelated() {
  const pair = selected && pairs.get(selected)
  if (!pair) return
  // The selection is set first so that rendering highlights it. The filters are emptied because
  // they might hide the related message, and its row must exist before it can be scrolled to.
  selected = pair.related
  for (const filter of Object.values(filters)) filter.value = ''
  applyFilters()
  table.reveal(pair.related)
}

async function copySelected() {
  if (!selected) return
  await inspector.copy(selected)
  showNotice('已复制脱敏消息')
}

async function exportAll() {
  // Disabled until the save dialog is done, as the main process refuses a second export meanwhile.
  button('export').disabled = true
  try {
    showNotice((await inspector.export()) ? '已导出全部保留的脱敏记录' : '已取消导出')
  } finally {
    button('export').disabled = false
  }
}

async function clearAll() {
  // The page drops its copy only after the store has been cleared; if that fails, the messages
  // stay on view.
  await inspector.clear()
  messages = []
  selected = undefined
  render({ follow: true })
  showNotice('已清空消息，继续采集')
}

function showNotice(text: string) {
  byId('notice').textContent = text
}
