import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { copyOutput, findOutput, newOutput, recordOutput } from './outputs'

test('reads a small record once, and a large one never', async () => {
  const workspace = scratchFolder()
  const [revision, foreign] = ['a'.repeat(64), 'b'.repeat(64)]
  const { outputId, file } = await newOutput(workspace)
  fs.writeFileSync(file, '')
  const id = randomUUID()
  const record = { revision: foreign, sha256: foreign, list: Array(80_000).fill([]) }
  fs.writeFileSync(path.join(path.dirname(file), `${id}.json`), JSON.stringify(record))
  fs.writeFileSync(path.join(path.dirname(file), `${id}.mp4`), '')
  await recordOutput(workspace, { outputId, file, revision, sha256: foreign })

  const read = vi.spyOn(fs.promises, 'readFile')
  onTestFinished(() => read.mockRestore())
  expect(await findOutput(workspace, foreign)).toBe(undefined)
  expect(await findOutput(workspace, revision)).toMatchObject({ outputId })
  expect(read).not.toHaveBeenCalled()
})

test('a film that an older client has made is made anew', async () => {
  const workspace = scratchFolder()
  const revision = 'a'.repeat(64)
  const output = { ...(await newOutput(workspace)), revision, sha256: revision }
  fs.writeFileSync(output.file, '')
  await recordOutput(workspace, output)
  expect(await findOutput(workspace, revision)).toMatchObject({ outputId: output.outputId })
  const record = output.file.replace('.mp4', '.json')
  const { renderer: _, ...older } = JSON.parse(fs.readFileSync(record, 'utf8'))
  fs.writeFileSync(record, JSON.stringify(older))
  expect(await findOutput(workspace, revision)).toBeUndefined()
})

test.each([
  ['ENOSPC', '磁盘已满，请清理空间后重新保存'],
  ['EACCES', '无法保存到所选位置，请换一个位置重试'],
])('a film that is not saved because of %s says so without the paths', async (code, message) => {
  const workspace = scratchFolder()
  const revision = 'a'.repeat(64)
  const output = { ...(await newOutput(workspace)), revision, sha256: revision }
  fs.writeFileSync(output.file, '')
  await recordOutput(workspace, output)
  const failure = Object.assign(new Error(`${code}: ${output.file}`), { code, syscall: 'copyfile' })
  vi.spyOn(fs.promises, 'copyFile').mockRejectedValueOnce(failure)
  const saving = copyOutput(workspace, revision, output.outputId, path.join(workspace, 'film.mp4'))
  await expect(saving).rejects.toThrow(new Error(message))
})
