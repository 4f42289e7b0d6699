import { expect, test, vi } from 'vitest'
import { createSaving } from './saving.page'

const file = vi.hoisted(() => ({ text: '' }))
vi.mock('./setting.page', () => ({
  host: {
    async save(text: string) {
      file.text = text
      return {}
    },
  },
}))

test('nothing is unsaved when the user closes the document right after he has pressed save', async () => {
  const { promise: calculated, resolve: calculate } = Promise.withResolvers<void>()
  const editor = {
    isDirty: () => file.text !== 'typed',
    takeDraft: () => ({ payload: 'typed', onSaved() {} }),
    finishTyping: () => calculated,
  }
  const saving = createSaving(editor, () => {})
  const saved = saving.save()
  const isUnsaved = saving.hasUnsavedChanges()
  calculate()
  expect([await saved, await isUnsaved]).toEqual([true, false])
})
