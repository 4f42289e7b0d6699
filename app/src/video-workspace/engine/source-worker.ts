/** The process that parses and traces a film's sources. It ends with the connection to the process that started it. */
import fs from 'node:fs'
import path from 'node:path'
import { briefMessage, publicErrorCode } from '../../lib/coded-error'
import type { VideoInstanceEdit, VideoWriteTarget } from '../shared/videoEdit'
import { videoOpenError } from './open-failure'
import { startGuard } from './process-guard'
import { hashOf } from './project/files'
import { findPlace } from './source/assess'
import { applyDesigns, capabilitiesOf, codeOf } from './source/designs'
import { type Draft, draftOf, textsOf } from './source/draft'
import { instanceEditOf } from './source/instance-edits'
import { addNestings, lostEdits, type Nestings, unclearEdits } from './source/lost-edits'
import { type SourceFile, tryReadSource } from './source/sources'
import { isSameInstance, surroundingsOf, unsureEdits } from './source/unsure-edits'
import type {
  SourceAnswer,
  SourceProject,
  SourceRequest,
  SourceRequests,
} from './source-worker-host'

/** The files of the last request, by path and hash; undefined for one that can't be parsed. */
let known = new Map<string, SourceFile | undefined>()
/** Those of them that could be parsed, by path. */
let sources = new Map<string, SourceFile>()

const guard = startGuard()

process.on('message', (request: SourceRequest) => {
  const finish = guard.begin({ isForeign: true })
  answer(request)
  finish()
})
process.on('disconnect', () => process.exit())

function answer({ id, project, action, input }: SourceRequest) {
  const send = (message: SourceAnswer) => process.send!(message, () => {}) // the client may have ended
  try {
    const run = requestsOf(project)[action] as (...input: unknown[]) => unknown
    send({ id, result: run(...input) })
  } catch (error) {
    const code = publicErrorCode(error, '')
    send({ id, error: briefMessage(error), ...(code && { code }) })
  }
}

function requestsOf(project: SourceProject): SourceRequests {
  const read = () => draftOf(project, readSources(project))
  /** A change of elements in the project file needs no sources, which may be faulty. */
  const draftFor = (targets: { elementId?: string }[]): Draft =>
    targets.every(({ elementId }) => elementId) ? draftOf(project) : read()

  return {
    read: () => void read(),
    inspect(target, known, isInProject = false) {
      const draft = draftFor([target])
      const { instance } = target
      return {
        ...capabilitiesOf(draft, target),
        ...(instance && { surroundings: surroundingsOf(codeOf(draft), instance) }),
        ...(known && {
          isSameText: isSurelyKept(draft, withSourceWords(draft, target, known), isInProject),
        }),
      }
    },
    design(designs, isSteps) {
      const draft = draftFor(designs)
      const states = applyDesigns(draft, designs, isSteps)
      // Mostly the last state gets written, and the next request asks about it.
      for (const [name, source] of states.at(-1)!.sources)
        if (source !== draft.sources.get(name)) known.set(keyOf(name, hashOf(source.text)), source)
      return states.map(state => textsOf(draft, state))
    },
    locate(sourceId) {
      const found = findPlace(read(), sourceId)
      if (!found) return
      const { file, tag, node } = found.place
      return { file, line: node.loc?.start.line, tag }
    },
    unclear() {
      const draft = read()
      return unclearEdits(draft.film.scenes, codeOf(draft))
    },
    assets: () => [...new Set([...readSources(project).values()].flatMap(({ assets }) => assets))],
  }
}

/** The words of the text may be a change that the project has already. The source has others for it. */
function withSourceWords(
  { film }: Draft,
  { sceneId }: VideoWriteTarget,
  edit: VideoInstanceEdit,
): VideoInstanceEdit {
  const scene = film.scenes.find(({ id }) => id === sceneId)!
  const { patch, original } = instanceEditOf(scene, edit.instance)
  const isShown = patch.text && [edit.original?.text, edit.patch.text].includes(patch.text)
  return isShown && original.text ? { ...edit, original, patch } : edit
}

/**
 * Whether the change would surely be drawn at the text that it was made for. The picture compares a change in the project
 * with the words that it draws, but no other one.
 */
function isSurelyKept(draft: Draft, edit: VideoInstanceEdit, isInProject: boolean): boolean {
  const code = codeOf(draft)
  const scenes = [{ id: '', name: '', durationFrames: 1, elements: [], instanceEdits: [edit] }]
  const nestings: Nestings = new Map()
  for (const { places } of draft.sources.values()) addNestings(nestings, places)
  const doubts = [
    ...lostEdits(scenes, nestings, () => code),
    ...unsureEdits(scenes, () => code),
    ...unclearEdits(scenes, code),
  ]
  return !doubts.length && (isInProject || isSameInstance(edit, code))
}

const keyOf = (name: string, hash: string) => `${name}\0${hash}`

function readSources({ folder, files }: SourceProject): typeof sources {
  const isKnown = files.every(([name, hash]) => known.has(keyOf(name, hash)))
  if (isKnown && files.length === known.size) return sources
  const now = files.map(([name, hash]) => {
    const key = keyOf(name, hash)
    return [key, known.has(key) ? known.get(key) : parse(folder, name, hash)] as const
  })
  known = new Map(now)
  sources = new Map(now.flatMap(([, source]) => (source ? [[source.file, source]] : [])))
  return sources
}

function parse(folder: string, name: string, hash: string): SourceFile | undefined {
  const content = fs.readFileSync(path.join(folder, name))
  if (hashOf(content) !== hash) throw videoOpenError('PROJECT_CHANGING')
  const text = content.toString()
  return content.equals(Buffer.from(text)) ? tryReadSource(text, name) : undefined
}
