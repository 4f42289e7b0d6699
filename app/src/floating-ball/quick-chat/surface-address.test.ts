/*
 * Checks which in-page moves count as expected for a chat bound to an image, by comparing a fixed
 * entry address with a table of targets.
 */
import { expect, test } from 'vitest'
import { isExpectedImageInPageNavigation } from './surface-address'

const WORK = 'orvodesk_surface=floating_work'

test.each([
  [`/app/chat?a=1&${WORK}`, true],
  [`/app/?${WORK}&sid=7&session=8&a=1`, true],
  [`/?a=1&${WORK}`, false],
  [`/app/chat?a=1&${WORK}&b=2`, false],
  [`/app/chat?a=1&a=1&${WORK}`, false],
  [`/app/chat?a=1&${WORK}&sid=7&sid=8`, false],
  [`/app/chat?a=1&${WORK}&${WORK}`, false],
  ['/app/chat?a=1&orvodesk_surface=floating_qa', false],
  [`/app/chat?a=1&${WORK}#other`, false],
  [`:8443/app/chat?a=1&${WORK}`, false],
  [':no address', false],
])('a move to %s keeps the image: %s', (target, isExpected) => {
  // Here `a=1` comes last, yet `a=1&…` matches, since the remaining query pairs are sorted before
  // they are compared.
  const entry = `https://work.test/app/chat?${WORK}&a=1`
  expect(isExpectedImageInPageNavigation(entry, `https://work.test${target}`)).toBe(isExpected)
})
