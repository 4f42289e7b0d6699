/** The sample voice page. It really records; recognising speech is the real service's work, so its text is fixed. */
import type { Part } from './pages.ts'

export const VOICE: Part = {
  content: `
<style>
  :root { color-scheme: light }
  body { height: auto; overflow: hidden; background: none }
  body > header:not([hidden]) { display: none }
  #card { margin: 16px; padding: 16px 20px; border: 1px solid var(--line); border-radius: 18px; background: var(--card) }
  #card p { margin: 0 }
  #card small { display: block; margin-bottom: 8px; opacity: 0.65 }
</style>
<div id="card">
  <b id="status"></b>
  <p id="text"></p>
  <small>示例页面会录音，但不识别语音：文字是固定的。</small>
  <button id="copy">复制文字</button> <button id="send">发送</button> <button id="cancel">取消</button>
</div>`,
  scriptFiles: ['voice.js'],
}
