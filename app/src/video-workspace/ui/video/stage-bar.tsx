/** The bar with the selection modes and the button that opens the list of texts. */
import { ChevronDown, MousePointer2, Scan, Type } from 'lucide-react'
import type { MouseEvent } from 'react'
import { Menu, MenuItem } from '../components/menu'
import { Button, Icon } from '../design-system'
import { useUiText } from '../lib/ui-text'
import { isEditingLocked, isTextSelected, type SelectionMode, type WorkspaceState } from './state'
import type { Workspace } from './workspace'

const MODES: [SelectionMode, string, typeof Scan][] = [
  ['point', '点选编辑', MousePointer2],
  ['region', '框选编辑', Scan],
  ['screenshot', '框选截图', Scan],
]

export function StageBar({ workspace, now }: { workspace: Workspace; now: WorkspaceState }) {
  const text = useUiText()
  const isLocked = isEditingLocked(now)
  const isDisabled = now.actionBusy || now.refreshIssue !== undefined || now.suspended
  const [, label, ModeIcon] = MODES.find(([mode]) => mode === now.selectionMode)!

  function stand() {
    workspace.post({ type: 'pause' })
    workspace.set({ playing: false })
  }

  function choose(selectionMode: SelectionMode) {
    workspace.batch(() => {
      workspace.set({ selectionMode })
      workspace.clearSelection()
    })
    stand()
  }

  function toggleTexts() {
    if (now.textSettings) return workspace.showTextSettings(false)
    workspace.batch(() => {
      workspace.set({ selectionMode: 'point' })
      if (!isTextSelected(now)) workspace.clearSelection()
    })
    workspace.set({ queueOpen: false, contentsOpen: !isTextSelected(now) })
    workspace.showTextSettings(true)
    stand()
  }

  /** Called before the click reaches any control. */
  function explainLock(event: MouseEvent) {
    if (!isLocked) return
    event.preventDefault()
    event.stopPropagation()
    workspace.notifyReadOnly()
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set would bring its own look.
    <div className="video-stage-bar" role="group" aria-label={text('画面状态')}>
      <div className="video-stage-bar__tools" onClickCapture={explainLock}>
        <Menu
          key={now.selectionVersion}
          label={text('选择方式')}
          placement="top"
          disabled={isDisabled}
          trigger={
            <Button
              variant="video-quiet"
              title={text('选择方式')}
              aria-label={text(label)}
              aria-disabled={isLocked || undefined}
              disabled={isDisabled}
            >
              <ModeIcon aria-hidden />
              {text(label)}
              <ChevronDown aria-hidden />
            </Button>
          }
        >
          {MODES.map(([mode, name, Glyph]) => (
            <MenuItem
              key={mode}
              icon={
                <Icon>
                  <Glyph />
                </Icon>
              }
              selected={mode === now.selectionMode}
              trailing={mode === now.selectionMode && <Icon name="check" />}
              onSelect={() => choose(mode)}
            >
              {text(name)}
            </MenuItem>
          ))}
        </Menu>
        <span className="video-stage-bar__divider" aria-hidden />
        <Button
          variant="video-quiet"
          data-video-panel-trigger="contents"
          title={text('编辑文字')}
          aria-label={text('编辑文字')}
          aria-expanded={now.textSettings}
          aria-disabled={isLocked || undefined}
          selected={now.textSettings}
          disabled={isDisabled}
          onClick={toggleTexts}
        >
          <Type aria-hidden />
          {text('编辑文字')}
        </Button>
      </div>
    </div>
  )
}
