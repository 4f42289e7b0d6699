/** The sample tasks' film and documents, put where an agent would have made them. */
import fs from 'node:fs'
import path from 'node:path'
import { ENTRY_NAME, SAMPLE_PROJECT } from './video/project.ts'

/** Returns the film's entry. One that is there already stays as the user has left it. */
export function placeSampleFilm(stateFolder: string): string {
  const task = path.join(stateFolder, 'workspace/agents/sample/.od/projects/film')
  const project = path.join(task, 'video-project')
  if (!fs.existsSync(project)) fs.cpSync(SAMPLE_PROJECT, project, { recursive: true })
  return path.join(project, ENTRY_NAME)
}

const ROOT = path.join(import.meta.dirname, '..')
const DOCUMENTS = {
  '季度报告.docx': 'office-runtime/docs/samples/sample.docx',
  '收入明细.xlsx': 'office-runtime/sheets/samples/sample.xlsx',
  '产品介绍.pptx': 'office-runtime/slides/samples/sample.pptx',
  '会议记录.md': 'sandbox/documents/meeting.md',
}

/** Those that are there already stay as the user has left them. */
export function placeSampleDocuments(stateFolder: string) {
  const folder = path.join(stateFolder, 'workspace/agents/sample/.od/projects/documents')
  fs.mkdirSync(folder, { recursive: true })
  for (const [name, sample] of Object.entries(DOCUMENTS)) {
    const file = path.join(folder, name)
    if (!fs.existsSync(file)) fs.copyFileSync(path.join(ROOT, sample), file)
  }
}
