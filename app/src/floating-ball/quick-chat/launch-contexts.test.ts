/*
 * Plays a page that is still loading: contexts are added, then the page asks, and what it hears is
 * compared in order.
 */
import { expect, test } from 'vitest'
import type { LaunchContext } from '../records'
import { createLaunchContexts } from './launch-contexts'

const ask = (query: string) => ({ type: 'open', action: { query } }) as LaunchContext
const FRONT: LaunchContext = { type: 'open' }
const PICTURE: LaunchContext = { type: 'translate', imageHandle: 'a' }

test.each([
  ['a question', [ask('why?'), FRONT], [ask('why?')]],
  ['a question, which needs no call to the front', [FRONT, ask('why?')], [ask('why?')]],
  ['the newer question', [ask('why?'), ask('how?')], [ask('how?')]],
  ['a picture and a question', [PICTURE, ask('why?')], [PICTURE, ask('why?')]],
])('a page that still loads keeps %s', (_kept, added, told) => {
  const heard: LaunchContext[] = []
  const contexts = createLaunchContexts(context => heard.push(context))
  for (const context of added) contexts.add(context)
  heard.push(contexts.first())
  // Pushes what is still untold. At most one context is left in these cases, and it is pushed
  // before the first await, so the test needn't wait.
  contexts.noteAnswer()
  expect(heard).toEqual(told)
})
