/** The surfaces that take the whole page's attention: dialog, modal and drawer. */
import * as Primitive from '@radix-ui/react-dialog'
import { type ReactElement, type ReactNode, useRef } from 'react'
import { Button } from '../design-system/button'
import { Icon } from '../design-system/icon'
import { cn } from '../lib/cn'
import { isComposing } from '../lib/composition'
import { useOpenState } from '../lib/open-state'
import { useDialogEscape } from './dialog-escape'
import {
  type GlobalModalLayer,
  GlobalModalLayerContext,
  isTopGlobalModalLayer,
  useGlobalModal,
} from './modal-layer'

/**
 * What `DialogSections` lays out, the same for the dialog and the drawer.
 */
interface DialogSectionsProps {
  title: string
  description?: string
  /** Replaces the visible heading; the title stays the accessible name. */
  header?: ReactNode
  children?: ReactNode
  /** Replaces the children, even with null. */
  body?: ReactNode
  /**
   * Null or undefined leaves out the footer element altogether.
   */
  footer?: ReactNode
  bodyClassName?: string
  closeLabel?: string
  dismissButton?: 'visible' | 'hidden'
  /**
   * With a `header` the description is hidden from view in either case, as it shares the heading's
   * hidden block.
   */
  descriptionVisibility?: 'visible' | 'screen-reader'
}

interface ModalSurfaceProps extends DialogSectionsProps {
  /**
   * Opens the surface when clicked. With a trigger, `Dialog` also leaves the return of the focus
   * to Radix.
   */
  trigger?: ReactElement
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /** A layer of the caller's own: then none is registered here. */
  modalLayer?: GlobalModalLayer
}

export interface DialogProps extends ModalSurfaceProps {
  variant?: 'dialog' | 'modal' | 'feedback' | 'video-help'
  size?: 'small' | 'medium' | 'large'
  /**
   * Only written to the page as an attribute. The stacking itself comes from `modalLayer`.
   */
  layer?: 'base' | 'nested'
  contentClassName?: string
  /**
   * Replaces the standard overlay class, whereas `contentClassName` is added to the standard ones.
   */
  overlayClassName?: string
  /**
   * Has an effect only where `returnFocus` moves the focus itself, so not together with a trigger.
   */
  restoreFocusPreventScroll?: boolean
  /** Hears Escape first: cancelling it keeps the dialog open. */
  onEscapeKeyDown?: (event: KeyboardEvent) => void
}

/**
 * Buttons are left out on purpose of the search: a dialog without a usable field falls back to the
 * choice Radix makes.
 */
const FIRST_FIELD =
  'input:not(:disabled, [type=hidden]), textarea:not(:disabled), select:not(:disabled)'

/**
 * The open state drives three things together: the Radix root, the registered layer and the Escape
 * listener. The layer in use is also passed down through the context, where popups inside the
 * dialog can find it.
 */
export function Dialog(props: DialogProps) {
  const { trigger, variant = 'dialog', size = 'medium', layer = 'base' } = props
  const [open, requestOpen] = useOpenState(props.open, props.onOpenChange)
  // Hooks must run on every render, so a caller's own layer turns the registration off through the
  // argument and not by skipping the call.
  const ownLayer = useGlobalModal(open && !props.modalLayer)
  const modalLayer = props.modalLayer ?? ownLayer
  const onEscapeKeyDown = useDialogEscape(
    open,
    modalLayer,
    () => requestOpen(false),
    props.onEscapeKeyDown,
  )
  const focusedBefore = useRef<Element | null>(null)

  const focusFirstField = (event: Event) => {
    // Radix calls this before it moves the focus, so the active element is still the one used
    // before the dialog opened.
    focusedBefore.current = document.activeElement
    const field = (event.currentTarget as Element).querySelector<HTMLElement>(FIRST_FIELD)
    if (!field) return
    // Otherwise Radix would focus the first element it can, which is usually the close button in
    // the header.
    event.preventDefault()
    field.focus()
  }
  const returnFocus = (event: Event) => {
    const element = focusedBefore.current
    // Radix returns the focus to the trigger by itself.
    if (trigger || !(element instanceof HTMLElement)) return
    // An element removed in the meantime can't take the focus, and the body means that nothing had
    // it. Radix then goes on with its default.
    if (!element.isConnected || element === document.body) return
    event.preventDefault()
    element.focus({ preventScroll: props.restoreFocusPreventScroll })
  }
  // A popup opened from the dialog lies elsewhere in the document, so Radix takes a press on it
  // for one outside and would close the dialog.
  const keepOpenForPopup = (event: { target: EventTarget | null; preventDefault: () => void }) => {
    const popup =
      event.target instanceof Element &&
      event.target.closest<HTMLElement>('[data-lattice-popover-portal]')
    if (!popup || !isTopGlobalModalLayer(modalLayer)) return
    // Only a popup above the dialog counts: with the content at 100, a press in a popup at 110
    // keeps the dialog open, one in a popup at 90 doesn't.
    if (Number(popup.style.zIndex) > modalLayer.content.zIndex) event.preventDefault()
  }

  return (
    <GlobalModalLayerContext.Provider value={modalLayer}>
      <Primitive.Root open={open} onOpenChange={requestOpen}>
        {trigger && <Primitive.Trigger asChild>{trigger}</Primitive.Trigger>}
        <Primitive.Portal>
          <Primitive.Overlay
            style={modalLayer.backdrop}
            className={props.overlayClassName ?? 'lds-dialog-overlay'}
            data-lds-layer={layer}
            data-lds-dialog-variant={variant}
          />
          <Primitive.Content
            {...describedOnlyWhen(props.description)}
            style={modalLayer.content}
            aria-modal
            className={cn(
              'lds-dialog',
              variant === 'feedback' && 'lds-feedback-form',
              props.contentClassName,
            )}
            data-lds-component={variant}
            data-lds-layer={layer}
            data-lds-size={size}
            onEscapeKeyDown={onEscapeKeyDown}
            onInteractOutside={keepOpenForPopup}
            onOpenAutoFocus={focusFirstField}
            onCloseAutoFocus={returnFocus}
          >
            <DialogSections {...props} />
          </Primitive.Content>
        </Primitive.Portal>
      </Primitive.Root>
    </GlobalModalLayerContext.Provider>
  )
}

/**
 * The variant comes after the spread, so it holds even if the props carry another one.
 */
export function Modal(props: Omit<DialogProps, 'variant'>) {
  return <Dialog {...props} variant="modal" />
}

export interface DrawerProps extends ModalSurfaceProps {
  side?: 'left' | 'right'
}

/**
 * Handles the open state and the layer as `Dialog` does, but leaves the focus and presses outside
 * to Radix.
 */
export function Drawer({ side = 'right', ...props }: DrawerProps) {
  const [open, requestOpen] = useOpenState(props.open, props.onOpenChange)
  const ownLayer = useGlobalModal(open && !props.modalLayer)
  const modalLayer = props.modalLayer ?? ownLayer
  return (
    <GlobalModalLayerContext.Provider value={modalLayer}>
      <Primitive.Root open={open} onOpenChange={requestOpen}>
        {props.trigger && <Primitive.Trigger asChild>{props.trigger}</Primitive.Trigger>}
        <Primitive.Portal>
          <Primitive.Overlay style={modalLayer.backdrop} className="lds-dialog-overlay" />
          <Primitive.Content
            {...describedOnlyWhen(props.description)}
            style={modalLayer.content}
            className={cn('lds-drawer', `lds-drawer--${side}`)}
            data-lds-component="drawer"
            data-lds-side={side}
            onEscapeKeyDown={event => {
              // During composition, Escape only drops the unfinished text; cancelling the event
              // keeps Radix from closing the drawer.
              if (isComposing(event)) event.preventDefault()
            }}
          >
            <DialogSections {...props} />
          </Primitive.Content>
        </Primitive.Portal>
      </Primitive.Root>
    </GlobalModalLayerContext.Provider>
  )
}

/**
 * Has to be rendered inside a Radix root, because the title, the description and the close button
 * get their ids and actions from its context. A custom `header` hides the heading only visually,
 * so the surface keeps its accessible name.
 */
function DialogSections(props: DialogSectionsProps) {
  const { title, description, header, body, footer, closeLabel = '关闭' } = props
  const hidesDescription = props.descriptionVisibility === 'screen-reader'
  return (
    <>
      <header className="lds-dialog__header">
        <div className="lds-dialog__heading">
          <div className={header === undefined ? undefined : 'sr-only'}>
            <Primitive.Title className="lds-dialog__title">{title}</Primitive.Title>
            {description && (
              <Primitive.Description
                className={hidesDescription ? 'sr-only' : 'lds-dialog__description'}
              >
                {description}
              </Primitive.Description>
            )}
          </div>
          {header}
        </div>
        {props.dismissButton !== 'hidden' && (
          <DialogCloseButton label={closeLabel} className="lds-dialog__close" />
        )}
      </header>
      <div className={cn('lds-dialog__body', props.bodyClassName)} data-lds-scrollbar="">
        {body === undefined ? props.children : body}
      </div>
      {footer != null && <footer className="lds-dialog__footer">{footer}</footer>}
    </>
  )
}

/**
 * `asChild` puts the closing action on the button itself instead of wrapping it in a second one.
 */
export function DialogCloseButton({ label, className }: { label: string; className: string }) {
  return (
    <Primitive.Close asChild>
      <Button variant="legacy" className={className} aria-label={label}>
        <Icon name="close" />
      </Button>
    </Primitive.Close>
  )
}

/** Radix would otherwise point at a description that isn't there. */
export function describedOnlyWhen(description: string | undefined) {
  // The key has to be present with undefined: spread onto the content, it overrides the id that
  // Radix sets, which a missing key would not. An empty description counts as none, just as in
  // `DialogSections`.
  return description ? {} : { 'aria-describedby': undefined }
}
