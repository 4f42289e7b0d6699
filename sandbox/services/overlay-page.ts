/** The empty, transparent page into which a device page renders its dialogs. */
import deployment from '../../app/deployment.json' with { type: 'json' }
import { html, type Sandbox } from '../routes.ts'

const PAGE = `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<style>
  body { margin: 0; height: 100vh; font: 15px system-ui, sans-serif }
  body:has(dialog) { background: #0006 }
  dialog { top: 40%; padding: 0.5rem 1.5rem 1.25rem; border: 0; border-radius: 0.75rem }
</style>
<body>
<script>opener?.postMessage({ action: 'overlay-ready' }, location.origin)</script>
</html>
`

export default function overlayPage({ route }: Sandbox) {
  route(`GET *.${deployment.workHost}/desktop-overlay.html`, () => html(PAGE))
}
