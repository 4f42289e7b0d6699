/** The controls of the editors' toolbars. Each asks for its own state whenever the page refreshes them. */
import { html, icon } from './dom.page'
import { translate } from './setting.page'

const LABELS = translate({ en: { noColor: 'Automatic' }, zh: { noColor: '默认' } })
const PALETTE = `
  000000 595959 8C8C8C D9D9D9 FFFFFF
  C00000 ED7D31 FFC000 00A650 2B6BF3
  FFCCC7 FFE0C2 FFFF00 C6EFCE D6E4FF
  7030A0 EB2F96 00B0F0 1F3864 7F6000`
/** Of the choices in a narrow list, such as that of font sizes. */
const SHORT = 3

export interface Control {
  element: HTMLElement
  refresh?(): void
}

interface ControlOptions {
  label: string
  isEnabled?(): boolean
}

interface ButtonOptions extends ControlOptions {
  /** A button without an icon shows its label. */
  icon?: string
  isActive?(): boolean
  run(): unknown
}

export function button({ label, icon: outline, isEnabled, isActive, run }: ButtonOptions): Control {
  const element = html(
    'button',
    { type: 'button', className: 'tool', title: label, ariaLabel: label },
    outline ? icon(outline) : label,
  )
  element.onclick = () => void run()
  return {
    element,
    refresh() {
      element.disabled = isEnabled?.() === false
      if (isActive) element.ariaPressed = String(isActive())
    },
  }
}

interface SelectOptions extends ControlOptions {
  choices: (readonly [value: string, text: string])[]
  /** The value to show. It need not be among the choices. */
  value(): string
  run(value: string): unknown
}

export function select({ label, choices, isEnabled, value, run }: SelectOptions): Control {
  const other = html('option', { hidden: true })
  const options = choices.map(([value, text]) => html('option', { value }, text))
  const element = html('select', { className: 'tool', title: label, ariaLabel: label }, ...options)
  element.classList.toggle(
    'short',
    choices.every(([, text]) => text.length <= SHORT),
  )
  element.append(other)
  element.onchange = () => void run(element.value)
  return {
    element,
    refresh() {
      element.disabled = isEnabled?.() === false
      other.value = other.text = value()
      element.value = other.value // the first option with that value
    },
  }
}

interface ColorOptions extends ControlOptions {
  icon: string
  /** Colours are "#RRGGBB"; null is the document's own. */
  value(): string | null | undefined
  run(color: string | null): unknown
}

export function colorPicker({ value, run, ...look }: ColorOptions): Control {
  const palette = html('div', { className: 'palette', popover: 'auto' })
  const choice = (color: string | null) => {
    const { element } = button({
      label: color ?? LABELS.noColor,
      run() {
        palette.hidePopover()
        run(color)
      },
    })
    if (color) Object.assign(element, { textContent: '', style: `background: ${color}` })
    return element
  }
  palette.append(choice(null), ...PALETTE.match(/\w+/g)!.map(color => choice(`#${color}`)))

  const opener = button({ ...look, run: () => {} })
  const bar = html('i', { className: 'color-bar' })
  opener.element.append(bar)
  ;(opener.element as HTMLButtonElement).popoverTargetElement = palette
  return {
    element: html('span', {}, opener.element, palette),
    refresh() {
      opener.refresh?.()
      bar.style.background = value() ?? ''
    },
  }
}

export const separator = (): Control => ({ element: html('span', { className: 'separator' }) })
