/** The sample page of the quick-chat window, for both of its surfaces, signed in or not. */
import type { Part } from './pages.ts'

export const QUICK_CHAT: Part = {
  content: `
<style>
  body > header:not([hidden]) { display: none }
  main { padding: 1rem }
  #sections { grid-template-columns: 1fr }
  textarea { box-sizing: border-box; width: 100%; margin: 0.75rem 0; padding: 0.5rem; font: inherit; resize: none;
    border: 1px solid var(--line); border-radius: 0.75rem; background: var(--card) }
  img { max-width: 100%; max-height: 6rem }
</style>
<main>
  <h1>对话小窗</h1>
  <textarea id="draft" rows="2" placeholder="想问点什么？"></textarea>
  <div id="sections"></div>
</main>`,
  scriptFiles: ['quick-chat.js'],
}
