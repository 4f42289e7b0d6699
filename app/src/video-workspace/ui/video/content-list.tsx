/** The list of all the film's texts, in which the user finds and changes them without searching the picture. */
import { LoaderCircle } from 'lucide-react'
import { memo, type RefObject, useLayoutEffect, useRef } from 'react'
import { videoSourceInstanceKey } from '../../shared/videoEdit'
import type { VideoTextEntry } from '../../shared/videoTextIndex'
import { Button, VideoTextArea } from '../design-system'
import { useUiText } from '../lib/ui-text'
import { isReadingContents } from './contents'
import { isBusy, isTextSelected, type VideoTask, type WorkspaceState, whyNotText } from './state'
import type { Workspace } from './workspace'

const MARGIN = 12

export function ContentList({ workspace, now }: { workspace: Workspace; now: WorkspaceState }) {
  const text = useUiText()
  const listRef = useRef<HTMLDivElement>(null)
  const selectedId = workspace.selectedContentId()
  const isReading = isReadingContents(now)
  const isShown = now.contentsOpen && now.textSettings && !isReading
  useScrollToEntry(listRef, isShown ? selectedId : undefined)
  if (isReading && !now.contents.length)
    return (
      <div className="video-contents__reading" role="status" aria-busy>
        <LoaderCircle className="video-spinning" aria-hidden />
        {text('正在读取全片文字内容...')}
      </div>
    )
  const failure = now.contentsFailure
  return (
    <div className="video-contents" ref={listRef} aria-busy={isReading}>
      {now.contents.map(entry => {
        const isSelected = entry.id === selectedId && isTextSelected(now)
        return (
          <Entry
            key={entry.id}
            {...{ workspace, entry, isSelected }}
            text={textOf(entry, now)}
            restriction={isSelected ? restrictionOf(now) : undefined}
            isDisabled={isBusy(now) || now.suspended}
          />
        )
      })}
      {failure && <p role="status">{failure}</p>}
      {(failure || !now.contents.length) && (
        <div className="video-contents__none">
          {!failure && <p>{text('暂无可修改的文字')}</p>}
          <Button variant="video-quiet" onClick={workspace.retryContents}>
            {text('重试读取文字')}
          </Button>
        </div>
      )}
    </div>
  )
}

interface EntryProps {
  workspace: Workspace
  entry: VideoTextEntry
  isSelected: boolean
  text: string
  restriction?: string
  isDisabled: boolean
}

/** Drawn again only when its own text changes: a film has hundreds, and each keystroke changes one. */
const Entry = memo(function Entry(props: EntryProps) {
  const { workspace, entry, isSelected, restriction } = props
  const text = useUiText()
  return (
    <article data-content-id={entry.id} aria-current={isSelected || undefined}>
      <VideoTextArea
        aria-label={text('修改文字：{0}', [entry.text])}
        value={props.text}
        maxLength={2000}
        readOnly={restriction !== undefined}
        title={restriction}
        aria-description={restriction}
        disabled={props.isDisabled}
        onFocus={() => workspace.chooseTextContent(entry)}
        onChange={event => {
          if (!restriction) workspace.typeContent(entry, event.target.value)
        }}
      />
      {restriction && <p role="status">{restriction}</p>}
    </article>
  )
})

/** The entry's text as the picture shows it: with what the user is typing, or with his pending change. */
function textOf(entry: VideoTextEntry, { typedContents, queue, state }: WorkspaceState): string {
  const edit = queue.find(task => isEditOf(task, entry, state?.revision))?.localEdit
  return typedContents[entry.id] ?? edit?.patch.text ?? entry.text
}

function restrictionOf({ selection }: WorkspaceState) {
  const capabilities = selection?.writeCapabilities
  if (capabilities && !capabilities.fields.text) return whyNotText(capabilities)
}

/** Whether the task changes the text that the entry lists. */
function isEditOf(
  { localEdit, revision, target }: VideoTask,
  entry: VideoTextEntry,
  open?: string,
) {
  if (!localEdit || revision !== open) return false
  const { writeTarget, start, end } = localEdit
  if (writeTarget.sceneId !== entry.sceneId || entry.frame < start || entry.frame >= end)
    return false
  if (entry.elementId) return writeTarget.elementId === entry.elementId
  if (entry.sourceId)
    return (
      writeTarget.sourceId === entry.sourceId && instanceKey(writeTarget) === instanceKey(entry)
    )
  return target?.path.join('/') === entry.target.path.join('/')
}

const instanceKey = ({ instance }: Pick<VideoTextEntry, 'instance'>) =>
  instance && videoSourceInstanceKey(instance)

function useScrollToEntry(listRef: RefObject<HTMLElement>, id: string | undefined) {
  useLayoutEffect(() => {
    const row = id && listRef.current?.querySelector(`[data-content-id="${CSS.escape(id)}"]`)
    const body = row && scrollerOf(row)
    if (!row || !body) return
    const box = row.getBoundingClientRect()
    const view = body.getBoundingClientRect()
    const above = view.top + MARGIN - box.top
    const below = box.bottom - (view.bottom - MARGIN)
    if (above > 0) body.scrollTop -= above
    else if (below > 0) body.scrollTop += Math.min(below, -above)
  }, [listRef, id])
}

function scrollerOf(row: Element): Element | undefined {
  for (let node = row.parentElement; node; node = node.parentElement)
    if (/auto|scroll/.test(getComputedStyle(node).overflowY)) return node
}
