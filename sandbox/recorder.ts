/** Stands in for the plug-in that brings the recorder extension. Its background page only says that it is there. */
import fs from 'node:fs'
import path from 'node:path'

const PLUGIN = 'orvo-browser-use'
const MANIFEST = {
  manifest_version: 2,
  name: '欧沃 Desk 浏览器辅助组件',
  version: '1.0.0',
  background: { scripts: ['background.js'] },
}

/** `current` and `manifest` change fields of the two descriptions. Returns the extension's folder. */
export function installSampleRecorder(stateDir: string, { current = {}, manifest = {} } = {}) {
  const root = path.join(stateDir, 'runtime-plugins', PLUGIN)
  const description = { name: PLUGIN, version: '1.0.0', ...current }
  const folder = path.join(root, 'versions', description.version, 'embedded_browser_extension')
  fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(path.join(folder, 'background.js'), 'self.recorder = { isReady: true }\n')
  fs.writeFileSync(path.join(folder, 'manifest.json'), JSON.stringify({ ...MANIFEST, ...manifest }))
  fs.writeFileSync(path.join(root, 'current.json'), JSON.stringify(description))
  return folder
}
