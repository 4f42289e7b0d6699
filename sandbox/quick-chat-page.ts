/** The sample page of the quick-chat window, for both of its surfaces, signed in or not. */
import type { Part } from './pages.ts'

/**
 * In `main` the log alone takes the spare height. Its `overflow: auto` also lets it shrink below
 * its text, so a long chat scrolls inside it and does not push the draft out of view. The
 * `dt:has(+ …)` selector hides a label together with the value after it, when that value is empty
 * or one of the two hidden chat fields, so no label is left standing alone.
 */
export const QUICK_CHAT: Part = {
  content: `
<style>
  body { outline: 1px solid var(--line); outline-offset: -1px }
  body > header:not([hidden]) { display: none }
  main { flex: 1; min-height: 0; padding: 1rem; display: flex; flex-direction: column; gap: 0.75rem }
  #log { flex: 1; overflow: auto }
  #log p { margin: 0.5rem 0; color: inherit; overflow-wrap: anywhere }
  #log .user { margin-left: 20%; padding: 0.5rem 0.75rem; border-radius: 0.75rem; background: light-dark(#e3ecfb, #2b3b55) }
  #sections { grid-template-columns: 1fr }
  section { padding: 0; border: 0; background: none }
  section h2, #chat-source, #chat-context, dd:empty, dt:has(+ :is(#chat-source, #chat-context, :empty)) { display: none }
  textarea { box-sizing: border-box; width: 100%; padding: 0.5rem; font: inherit; resize: none;
    border: 1px solid var(--line); border-radius: 0.75rem; background: var(--card); color: inherit }
  img { max-width: 100%; max-height: 6rem }
</style>
<main>
  <h1>对话小窗</h1>
  <div id="log" role="log"></div>
  <div id="sections"></div>
  <textarea id="draft" rows="2" placeholder="想问点什么？按 Enter 发送"></textarea>
</main>`,
  scriptFiles: ['quick-chat.js'],
}
