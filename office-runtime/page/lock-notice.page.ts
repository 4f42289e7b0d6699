/** Says beside the tools, or in their place, what to know before editing a document. */
import { html } from './dom.page'
import { translate } from './setting.page'
import type { Control } from './toolbar.page'

export const SIGNED = translate({
  en: 'This file is digitally signed. Any change would break the signature, so it cannot be edited here.',
  zh: '此文件带有数字签名，任何修改都会使签名失效，因此无法在此编辑。',
})

export const lockNotice = (text: string): Control => ({
  element: html('span', { className: 'lock-notice' }, text),
})
