/** The texts around saving, for an editor's page and for the questions that the host asks. */
import { textLabels } from '../../app/src/documents/office-preview/text-editor/labels'
import { pickLabels } from './pick-labels'

export const saveLabels = (locale: string) => ({
  ...textLabels(locale),
  ...pickLabels(locale, {
    en: {
      closeTitle: 'Save the changes?',
      unencodable: "The file's encoding lacks a character you entered. Your changes are kept.",
    },
    zh: {
      closeTitle: '保存修改？',
      unencodable: '文件的编码无法保存输入的某些字符，修改已保留。',
    },
  }),
})
