/** All of the drop card's behaviour: only a bridge script can learn the paths of dropped files. */
import { webUtils } from 'electron'
import { ask, subscribe, tell } from '../../../../lib/messages.preload'
import { CANCEL, EXPAND, HIDE, RESET, SUBMIT } from '../channels'

const REFUSALS: Record<string, string> = {
  NO_FILES: '没有检测到文件',
  INVALID_FILE_PATH: '无法读取拖入的文件',
  FILE_UNAVAILABLE: '文件已移动或不可访问',
  DIRECTORY_NOT_SUPPORTED: '暂不支持文件夹，请只拖入文件',
  NOT_A_FILE: '仅支持普通文件',
  DROP_ZONE_INACTIVE: '请将文件拖入接收区',
  DELIVERY_FAILED: '交付失败，请稍后重试',
}

const element = (id: string) => document.getElementById(id)!
const loaded = new Promise(resolve => addEventListener('DOMContentLoaded', resolve))

// The first paint, which reveals the card, may come before the page has loaded.
subscribe(RESET, () => loaded.then(reset))
subscribe(HIDE, () => loaded.then(() => document.documentElement.classList.add('fade-out')))

void loaded.then(() => {
  const zone = element('drop-zone')
  setState('hint')
  for (const type of ['dragenter', 'dragover'] as const) {
    element('receiver-card').addEventListener(type, expand)
    zone.addEventListener(type, event => {
      accept(event)
      setState('active')
    })
  }
  zone.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!zone.contains(relatedTarget as Node | null)) setState('expanded')
  })
  zone.addEventListener('drop', submit)
  element('close-button').addEventListener('click', () => tell(CANCEL))
  addEventListener('keydown', ({ key }) => key === 'Escape' && tell(CANCEL))
})

/** Fades in from nothing, also in the middle of a fade-out. */
function reset() {
  const page = document.documentElement
  page.className = 'fade-in'
  setState('hint')
  element('drop-status').textContent = ''
  page.getBoundingClientRect() // applies the style
  requestAnimationFrame(() => page.classList.remove('fade-in'))
}

function expand(event: DragEvent) {
  if (element('receiver-card').dataset.state !== 'hint') return
  accept(event)
  setState('expanded')
  tell(EXPAND)
}

async function submit(event: DragEvent) {
  accept(event)
  setState('expanded')
  const paths = Array.from(event.dataTransfer?.files ?? [], file => webUtils.getPathForFile(file))
  const answer = await ask(SUBMIT, { paths: paths.filter(Boolean) }).catch(() => undefined)
  element('drop-status').textContent = answer?.succ
    ? `已接收 ${answer.count} 个文件`
    : (REFUSALS[answer?.error.code ?? ''] ?? '无法接收这些文件')
}

function accept(event: DragEvent) {
  event.preventDefault()
  event.stopPropagation()
  if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy'
}

function setState(state: 'hint' | 'expanded' | 'active') {
  const isHint = state === 'hint'
  element('receiver-card').dataset.state = state
  for (const [id, isHidden] of Object.entries({
    hint: !isHint,
    panel: isHint,
    'drop-zone': isHint,
  }))
    Object.assign(element(id), { inert: isHidden, ariaHidden: String(isHidden) })
}
