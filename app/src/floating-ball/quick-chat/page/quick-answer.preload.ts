/** The bridge script of the quick-answer window, which only ever navigates to trusted hosts. */
import { offerVoiceCapture } from '../../../desktop-voice/page/voice-offers.preload'
import { offerQuickChatBridge } from './quick-chat-bridge.preload'

offerQuickChatBridge()
if (process.platform === 'win32') offerVoiceCapture()
