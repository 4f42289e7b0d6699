/** For tests of the editor of films: what a user does in its page. */
import fs from 'node:fs'
import path from 'node:path'
import { placeSampleFilm } from '../sandbox/sample-files.ts'
import type { Client } from './harness/running-client.ts'

export const FILM_EDITOR = /video-workspace\/dist\/index\.html\?mode=/

/** On a busy machine a preview, and each picture of it, may take long. */
export const PATIENCE = {
  PREVIEW_READY_TIMEOUT_MS: 600_000,
  'frame-capture:CAPTURE_LIMIT_MS': 120_000,
}

/**
 * Creates the sample film with scenes of a few frames: the timeline has a picture of each, and a single browser exports
 * them. Returns its `.workbench` file.
 */
export function placeShortFilm(stateFolder: string, sceneFrames = 2): string {
  const entry = placeSampleFilm(stateFolder)
  const file = path.join(path.dirname(entry), 'project.json')
  const project = fs.readFileSync(file, 'utf8')
  fs.writeFileSync(
    file,
    project.replaceAll('"durationFrames": 90', `"durationFrames": ${sceneFrames}`),
  )
  return entry
}

/** Waits until the editor shows the film. */
export async function openFilmEditor(client: Client) {
  const editor = await client.page(FILM_EDITOR)
  await editor.waitFor(`!!document.querySelector('.video-workspace')?.dataset.videoPreviewRevision`)
  return {
    ...editor,

    /** Presses the control with this text or accessible name, once it can be pressed. */
    press: (name: string) =>
      editor.waitFor((name: string) => {
        const buttons = [...document.querySelectorAll<HTMLButtonElement>('button, [role=tab]')]
        const button = buttons.find(
          one =>
            (one.getAttribute('aria-label') ?? one.textContent?.trim()) === name &&
            !one.matches(':disabled, [aria-disabled=true]'),
        )
        button?.click()
        return !!button
      }, name),

    /** Clicks in the picture, at these parts of its width and height. */
    clickAt: (place: { x: number; y: number }, times = 1) =>
      client.evaluate(
        async ({ findFrame, user }, { address, place, times }) => {
          const frame = findFrame(address)!
          const middle = await user.find(frame, '.video-canvas')
          const { width, height } = (await frame.executeJavaScript(
            `document.querySelector('.video-canvas').getBoundingClientRect().toJSON()`,
          )) as Electron.Size
          const x = Math.round(middle.x + (place.x - 0.5) * width)
          const y = Math.round(middle.y + (place.y - 0.5) * height)
          for (let clickCount = 1; clickCount <= times; clickCount++)
            await user.click({ x, y }, { clickCount })
        },
        { address: FILM_EDITOR, place, times },
      ),

    /** Opens a note on the middle of the picture, as the keyboard does. */
    async noteOnMiddle() {
      await editor.waitFor(() => {
        const layer = document.querySelector('[aria-label="拖拽框选画面区域"]')
        layer?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
        return !!document.querySelector('[aria-label="修改标记位置"]')
      })
    },

    isLocked: (isWanted: boolean) =>
      editor.waitFor(
        isWanted => !!document.querySelector('[aria-label="视频画面只读预览"]') === isWanted,
        isWanted,
      ),

    /** Into the field with this accessible name, once it is there. */
    enter: (label: string, text: string) =>
      editor.waitFor(
        ([label, text]: string[]) => {
          const field = document.querySelector<HTMLTextAreaElement>(`[aria-label="${label}"]`)
          // The list stops waiting for a preview that sends nothing for long, and shows a button to read it again.
          if (!field)
            [...document.querySelectorAll('button')]
              .find(one => one.textContent === '重试读取文字')
              ?.click()
          if (!field || field.disabled) return false
          field.focus()
          const { set } = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!
          set!.call(field, text)
          field.dispatchEvent(new Event('input', { bubbles: true }))
          return true
        },
        [label, text],
      ),
  }
}

type FilmEditor = Awaited<ReturnType<typeof openFilmEditor>>

export async function addNote(editor: FilmEditor, text: string) {
  await editor.press('点选编辑')
  await editor.press('框选编辑')
  await editor.noteOnMiddle()
  await editor.enter('修改标记位置', text)
  await editor.press('提交修改意见')
}
