import { expect, test } from 'vitest'
import type { VideoDesignPatch } from '../shared/videoEdit'
import type { VideoTask } from '../ui/video/state'
import { joinTasks } from './joined-entries.page'

/** A change of the text that `place` names, or a note. */
function task(draftId: string, place: string, change: VideoDesignPatch | string): VideoTask {
  const base = { sessionId: 'task', revision: 'r', sceneId: 'intro', frame: 0, draftId }
  if (typeof change === 'string') return { ...base, note: change }
  const writeTarget = { sceneId: 'intro', frame: 0, elementId: place }
  const localEdit = { writeTarget, initial: {}, patch: change, start: 0, end: 6 }
  return { ...base, note: '文字与样式修改', localEdit }
}

const A = task('a', 'one', { text: '早' })
const NOTE = task('n', '', '换成晚安')
const OTHER_NOTE = task('n', '', '换成早安')
const RED = task('a', 'one', { text: '早', color: '#ff0000' })
const LATE = task('a', 'one', { text: '晚' })

test.each<{
  name: string
  before?: VideoTask[]
  own: VideoTask[]
  theirs: VideoTask[]
  joined: VideoTask[]
}>([
  { name: 'new on both sides', own: [A], theirs: [NOTE], joined: [NOTE, A] },
  { name: 'removed there', before: [A, NOTE], own: [A, NOTE], theirs: [NOTE], joined: [NOTE] },
  { name: 'removed here', before: [A, NOTE], own: [A], theirs: [A, NOTE], joined: [A] },
  {
    name: 'removed here, changed there',
    before: [NOTE],
    own: [],
    theirs: [OTHER_NOTE],
    joined: [OTHER_NOTE],
  },
  {
    name: 'a text, removed here, changed there',
    before: [A],
    own: [],
    theirs: [LATE],
    joined: [{ ...LATE, revision: 'before' }],
  },
  {
    name: 'changed here, removed there',
    before: [NOTE],
    own: [OTHER_NOTE],
    theirs: [],
    joined: [OTHER_NOTE],
  },
  { name: 'changed there', before: [A], own: [A], theirs: [LATE], joined: [LATE] },
  {
    name: 'a note, moved here and reworded there',
    before: [NOTE],
    own: [{ ...NOTE, frame: 9 }],
    theirs: [OTHER_NOTE],
    joined: [{ ...OTHER_NOTE, frame: 9 }],
  },
  {
    name: 'two properties of one text',
    before: [A],
    own: [RED],
    theirs: [LATE],
    joined: [task('a', 'one', { text: '晚', color: '#ff0000' })],
  },
  {
    name: 'one text that both have begun to change',
    own: [task('b', 'one', { color: '#ff0000' })],
    theirs: [A],
    joined: [task('b', 'one', { text: '早', color: '#ff0000' })],
  },
])('two lists are joined: $name', ({ before = [], own, theirs, joined }) => {
  expect(joinTasks(before, own, theirs)).toEqual(joined)
  expect(joinTasks(before, joined, theirs)).toEqual(joined)
})
