/** The sample page of the quick-chat window, for both of its surfaces, signed in or not. */
import { page } from './pages.ts'

export const isQuickChatUrl = ({ searchParams }: URL) =>
  ['floating_work', 'floating_qa'].includes(searchParams.get('orvodesk_surface') ?? '')

export const quickChatPage = () =>
  page(
    `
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
    ['quick-chat.js'],
  )
