import { expect, test } from 'vitest'
import { redactLaunchArguments } from './redaction'

test.each([
  ['an image edit', ['--launch-intent', 'image-edit', '--', '/a/b.png'], '[image-path]'],
  [
    'an image edit after other words',
    ['--launch-intent=image-edit', '--', '/a/b.png'],
    '[image-path]',
  ],
  ['documents', ['--launch-intent=document-open', '--', '/a/b.docx'], '[document-path]'],
  ['a payload', ['--file-attach-payload', 'c2VjcmV0'], '[redacted]'],
  ['a joined payload', ['--file-attach-payload=c2VjcmV0'], '--file-attach-payload=[redacted]'],
  ['a login', ['--import-qt', '--looks-like-an-option'], '[redacted]'],
  ['a joined login', ['--import-qt=c2VjcmV0'], '--import-qt=[redacted]'],
  ['a grant', ['--grant-files-payload', 'L2EvYg=='], '[redacted]'],
  ['a joined grant', ['--grant-files-payload=L2EvYg=='], '--grant-files-payload=[redacted]'],
  ['a dropped path', ['--file-drop-path', '/a/b.png'], '[redacted]'],
  ['a joined dropped path', ['--file-drop-path=/a/b.png'], '--file-drop-path=[redacted]'],
  ['a share', ['--system-share-payload', 'c2VjcmV0'], '[redacted]'],
  [
    'a share link',
    ['ORVODESK://router/System-Share?text=secret'],
    'orvodesk://router/system-share?[redacted]',
  ],
])('the launch record hides %s', (_, argv, last) => {
  const record = redactLaunchArguments(['client', ...argv])
  expect(record.at(-1)).toBe(last)
  expect(record.slice(0, -1)).toEqual(['client', ...argv.slice(0, -1)])
})

test.each([
  [
    ['C:\\Users\\me\\Orvodesk.exe', 'C:\\Users\\me\\bill.pdf'],
    ['Orvodesk.exe', '[redacted]'],
  ],
  [
    ['/Users/me/Orvodesk', '--launch-intent=image-edti', '--', '/Users/me/a.png'],
    ['Orvodesk', '--launch-intent=[redacted]', '--', '[redacted]'],
  ],
  [
    ['client', '--launch-intent', 'image-edit', '/Users/me/a.png'],
    ['client', '--launch-intent', 'image-edit', '[redacted]'],
  ],
  [
    ['client', 'orvodesk://share/open?code=secret', '--my=/Users/me'],
    ['client', '[redacted]', '[redacted]'],
  ],
])('the launch record keeps only the own words of %j', (argv, record) => {
  expect(redactLaunchArguments(argv)).toEqual(record)
})

test('the launch record ends where attached paths begin and keeps a plain start whole', () => {
  const argv = ['client', '--background', '--file-attach-paths', '--', '/a/one', '/a/two']
  expect(redactLaunchArguments(argv)).toEqual([
    'client',
    '--background',
    '--file-attach-paths',
    '[redacted]',
  ])
  const plain = ['client', '--launch-intent', 'invoke_client_big', '--background']
  expect(redactLaunchArguments(plain)).toEqual(plain)
})
