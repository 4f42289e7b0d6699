/** The bridge script of the plain-text editor's page. */
import { contextBridge } from 'electron'
import { ask, subscribe } from '../../../lib/messages.preload'
import { THEME_CHANGED } from '../editor-channels'
import { offerOfficeSelection } from '../selection/view-selection.preload'
import { TEXT_REQUEST, TEXT_SAVED, type TextEditorBridge } from './channels'

// The four requests share one channel and are told apart by `action`; the two subscriptions have a
// channel each.
contextBridge.exposeInMainWorld('orvoTextEditor', {
  getTheme: () => ask(TEXT_REQUEST, { action: 'theme' }),
  load: () => ask(TEXT_REQUEST, { action: 'load' }),
  edited: () => ask(TEXT_REQUEST, { action: 'edited' }),
  // The options are spread into the request, so `background` lands beside `text`. Without options
  // nothing is added.
  save: (text, options) => ask(TEXT_REQUEST, { action: 'save', text, ...options }),
  onThemeChanged: callback => subscribe(THEME_CHANGED, callback),
  subscribeSaved: callback => subscribe(TEXT_SAVED, callback),
} as TextEditorBridge)
offerOfficeSelection()
