/** The sample film, put where the agent of a task would have made it. */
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
