/** The bridge script of the work window: all that the main window's page gets, and the quick-chat window's own object. */
import '../../../preload/main-window.preload'
import { isTrustedDocument } from '../../../bridge/trusted-hosts'
import { offerQuickChatBridge } from './quick-chat-bridge.preload'

if (isTrustedDocument(window)) offerQuickChatBridge()
