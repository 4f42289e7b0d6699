/** The process that parses and traces a film's sources. It ends with the connection to the process that started it. */
import fs from 'node:fs'
import path from 'node:path'
import { briefMessage, publicErrorCode } from '../../lib/coded-error'
import { type VideoScene, videoSourceInstanceKey } from '../shared/videoEdit'
import { videoOpenError } from './open-failure'
import { startGuard } from './process-guard'
import { hashOf } from './project/files'
import { findPlace } from './source/assess'
import { applyDesigns, capabilitiesOf, codeOf } from './source/designs'
import { type Draft, draftOf, textsOf } from './source/draft'
import { maybeMissingEdits, missingEdits, nestingsOf } from './source/missing-edits'
import { filesBehind, type SourceFile, tryReadSource } from './source/sources'
import { squash, textsDrawnIn } from './source/surroundings'
import { codeOfFilm } from './source/trace'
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
    inspect: (target, known) => capabilitiesOf(draftFor([target]), target, known),
    isShown({ sceneId, instance }) {
      const draft = read()
      const name = videoSourceInstanceKey(instance!)
      const scenes = draft.film.scenes.filter(({ id }) => id === sceneId)
      const code = codeOf(draft)
      const missing = [
        ...missingEdits(scenes, nestingsOf(draft.sources), () => code),
        ...maybeMissingEdits(scenes, code),
      ]
      return !missing.some(edit => edit.instance === name)
    },
    design(designs, isSteps) {
      const draft = draftFor(designs)
      const states = applyDesigns(draft, designs, isSteps)
      // Mostly the last state gets written, and the next request asks about it.
      for (const [name, source] of states.at(-1)!.sources)
        if (source !== draft.sources.get(name)) known.set(keyOf(name, hashOf(source.text)), source)
      return states.map(state => textsOf(draft, state))
    },
    isTakenBack(sceneId, words, before) {
      const draft = read()
      const code = codeOf(draft)
      const { scenes } = draft.film
      const edits = scenes.flatMap(({ instanceEdits = [] }) => instanceEdits)
      const reworded = edits.filter(({ patch }) => patch.text !== undefined)
      const [now, old] = [words, before].map(squash) as [string, string]
      const written = [
        ...reworded.map(({ patch }) => squash(patch.text!)),
        ...scenes.flatMap(wordsOfElements),
        ...textsDrawnIn(code),
      ]
      if (!old || saysAny(written, now, old)) return false
      // Another scene may well say the same. A source has the old words also under a change that hides them.
      if (reworded.some(({ original }) => squash(original?.text ?? '') === old)) return false
      const own = codeOfFilm({ ...code, sceneModules: new Set([draft.modules[sceneId]!]) })
      const elements = scenes.filter(({ id }) => id === sceneId).flatMap(wordsOfElements)
      const texts = [...elements, ...textsDrawnIn(own)]
      return (
        saysAny(texts, old, now) ||
        texts.some(text => holds(text, old) && (old.includes(now) || !holds(text, now)))
      )
    },
    locate(sourceId) {
      const found = findPlace(read(), sourceId)
      if (!found) return
      const { file, tag, node } = found.place
      return { file, line: node.loc?.start.line, tag }
    },
    maybeMissing() {
      const draft = read()
      return maybeMissingEdits(draft.film.scenes, codeOf(draft))
    },
    assets() {
      const files = filesBehind(readSources(project), Object.values(project.modules))
      return [...new Set([...files].flatMap(({ assets }) => assets))]
    },
  }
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
  return tryReadSource(content, name)
}

const wordsOfElements = ({ elements = [] }: VideoScene) => elements.map(({ text }) => squash(text))

/** Whether one of the texts has these words, as far as they differ from the others. */
function saysAny(texts: string[], words: string, others: string): boolean {
  const own = newPartOf(words, others)
  const isPart = (text: string) =>
    words.includes(text) && !others.includes(text) && text.includes(own)
  return texts.some(text => text === words || (text && isPart(text)))
}

const isNumeral = (sign = '') => /[\p{N}.,:]/u.test(sign)

/** Whether the words stand in the text, possibly with others beside them. "¥98" doesn't hold "¥9". */
function holds(text: string, words: string): boolean {
  const start = text.indexOf(words)
  const end = start + words.length
  const isCut = (at: number) => isNumeral(text[at - 1]) && isNumeral(text[at])
  return start >= 0 && !isCut(start) && !isCut(end)
}

/** What differs from the words before, with the whole of a number: a film may well show another "5" than that of 35. */
function newPartOf(now: string, old: string): string {
  const isInNumber = (at: number) => isNumeral(now[at])
  let start = 0
  while (start < now.length && now[start] === old[start]) start++
  let sameEnd = 0
  while (sameEnd < now.length - start && now.at(-1 - sameEnd) === old.at(-1 - sameEnd)) sameEnd++
  let end = now.length - sameEnd
  while (isInNumber(start) && isInNumber(start - 1)) start--
  while (isInNumber(end - 1) && isInNumber(end)) end++
  return now.slice(start, end)
}
