/** The editor's page with a film that has one note, on a host that only counts. The film's picture stays blank. */
import '../styles/workspace.css'
import { VideoWorkspace } from './workspace-view'

const revision = '1'.padStart(64, '0')
const scenes = [{ id: 'one', name: '一', durationFrames: 60, elements: [] }]
const project = { version: 2, width: 1000, height: 500, fps: 30, scenes }
const region = { x: 0.2, y: 0.2, width: 0.2, height: 0.2 }
const place = { sessionId: 'task', revision, sceneId: 'one', frame: 0, region }
const note = { ...place, draftId: 'note', kind: 'instruction', note: '再亮一点' }

const film = { isRendering: false, escapes: 0, failure: '' }
const never = () => new Promise(() => {})
const orvoVideoHost = {
  editability: async () => ({ allowed: true }),
  escape: async () => void film.escapes++,
}
const videoEdit = {
  open: async () => ({ revision, project, canUndo: false, canRedo: false }),
  preview: async () => ({ revision, url: 'about:blank', madeOf: {} }),
  thumbnail: never,
  async exportStatus() {
    if (film.failure) throw new Error(film.failure)
    return { status: film.isRendering ? 'rendering' : 'idle', progress: 0 }
  },
  cancelExport: never,
}
Object.assign(window, { film, orvoVideoHost, workGui: { videoEdit } })

// A page without an address has neither of these.
const stored = new Map([['lattice-video-annotations:task', JSON.stringify([note])]])
const localStorage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => void stored.set(key, text),
  removeItem: (key: string) => void stored.delete(key),
}
Object.defineProperty(window, 'localStorage', { value: localStorage })
let uuids = 0
Object.assign(crypto, { randomUUID: () => `uuid-${++uuids}` })

export const Editor = () => <VideoWorkspace sessionId="task" />
