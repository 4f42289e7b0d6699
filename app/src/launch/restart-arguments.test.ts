import { expect, test } from 'vitest'
import { restartArguments } from './restart-arguments'

const PROFILE = '--orvodesk-user-data-dir'

test.each([
  ['--background', ''],
  ['--import-qt=a --no-sandbox', '--no-sandbox'],
  ['--import-qt a --lang=de', '--lang=de'],
  ['--import-qt-strict-host', ''],
  ['--launch-intent image-edit -- C:/a.png', ''],
  ['--launch-intent=file-attach --file-attach-payload a', ''],
  ['orvodesk://router/vude/share?v=1 C:/a.docx', ''],
  ['/mdsp a', ''],
  [`${PROFILE} C:/a ${PROFILE}=C:/b`, `${PROFILE} C:/a ${PROFILE}=C:/b`],
])('of "%s" a restart keeps "%s"', (line, kept) => {
  const argv = line.split(' ')
  const expected = kept.split(' ').filter(Boolean)
  expect(restartArguments(['app', ...argv])).toEqual(expected)
  expect(restartArguments(['electron', '--inspect', 'app', ...argv], true)).toEqual([
    '--inspect',
    'app',
    ...expected,
  ])
})
