import { expect, test } from 'vitest'
import { CATALOG_FILE_NAME, lookupCatalogIdentity, readCatalog } from './catalog'
import { buildCatalog, writeCatalog } from './catalog-builder'
import { scratchFolder } from './folder.fixture'

const TARGET = { platform: 'win32', arch: 'x64' }
const identity = { artifact: 'node', version: '1.0.0', revision: 1 }
const node = { identity, files: [{ name: 'Node.7z', size: 3 }] }
const git = { identity: { ...identity, artifact: 'git' }, files: [{ name: 'git.7z', size: 3 }] }
const build = (entries: object) =>
  buildCatalog({ ...TARGET, generator: 'test', entries: { ...entries } })

test('finds an archive by its name and size', () => {
  const { at, write } = scratchFolder()
  writeCatalog(at(), build({ node, git }))
  const { catalog } = readCatalog(at(), TARGET)
  const reasonFor = (artifact: string, file: string) =>
    lookupCatalogIdentity(catalog, artifact, file).reason
  expect(Object.keys(catalog!.artifacts)).toEqual(['git', 'node'])
  expect(lookupCatalogIdentity(catalog, 'node', write('node.7z', 'abc')).identity).toEqual(identity)
  expect(reasonFor('node', write('node.7z', 'abcd'))).toBe('catalog-size-mismatch')
  expect(reasonFor('node', write('node.zip', 'abc'))).toBe('catalog-entry-missing')
  expect(reasonFor('git', 'Q:\\absent\\git.7z')).toBe('archive-missing')
})

test.each([
  ['no JSON', '{'],
  ['too large', JSON.stringify(build({ node })).padEnd(1024 * 1024 + 1)],
  ['for another platform', JSON.stringify({ ...build({ node }), platform: 'darwin' })],
  ['of another schema', JSON.stringify({ ...build({ node }), schemaVersion: 2 })],
])('a catalog that is %s is not used', (_name, text) => {
  const { at, write } = scratchFolder()
  expect(readCatalog(at(), TARGET).reason).toBe('catalog-missing')
  write(CATALOG_FILE_NAME, text)
  expect(readCatalog(at(), TARGET)).toEqual({ catalog: null, reason: 'catalog-corrupt' })
})

test.each([
  ['artifact mismatch: git != node', { identity: git.identity }],
  ['version for node is invalid', { identity: { ...identity, version: '1.02.0' } }],
  ['revision for node is invalid', { identity: { ...identity, revision: undefined } }],
  ['must be a non-empty array', { files: [] }],
  ['not an archive candidate of node', { files: [...node.files, ...git.files] }],
  ['is duplicated in node', { files: [...node.files, { name: 'node.7z', size: 3 }] }],
  ['has an invalid size', { files: [{ name: 'node.7z', size: -1 }] }],
])('"%s" stops the packaging, and costs a reader only that record', (message, fault) => {
  const { at, write } = scratchFolder()
  const artifacts = { node: { ...node, ...fault }, git }
  expect(() => build(artifacts)).toThrow(message)
  write(CATALOG_FILE_NAME, JSON.stringify({ ...build({}), artifacts }))
  expect(readCatalog(at(), TARGET).catalog?.artifacts).toEqual({ git })
})
