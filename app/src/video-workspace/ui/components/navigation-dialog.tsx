/** A large dialog with a column of navigation at its side. */
import * as Primitive from '@radix-ui/react-dialog'
import { AnimatePresence, domAnimation, LazyMotion, m, useReducedMotion } from 'framer-motion'
import { type ReactNode, useRef } from 'react'
import { cn } from '../lib/cn'
import { DialogCloseButton, type DialogProps, describedOnlyWhen } from './dialog'
import { useDialogEscape } from './dialog-escape'
import { GlobalModalLayerContext, useGlobalModal } from './modal-layer'

export interface NavigationDialogProps
  extends Pick<
    DialogProps,
    | 'modalLayer'
    | 'onOpenChange'
    | 'title'
    | 'description'
    | 'children'
    | 'contentClassName'
    | 'onEscapeKeyDown'
  > {
  open: boolean
  navigation: ReactNode
  closeLabel: string
  testId?: string
}

const SPRING = { type: 'spring', stiffness: 280, damping: 25 } as const

export function NavigationDialog(props: NavigationDialogProps) {
  const { open, onOpenChange, testId = 'navigation-dialog' } = props
  const ownLayer = useGlobalModal(open && !props.modalLayer)
  const layer = props.modalLayer ?? ownLayer
  const onEscapeKeyDown = useDialogEscape(
    open,
    layer,
    () => onOpenChange?.(false),
    props.onEscapeKeyDown,
  )
  const focusedBefore = useRef<Element | null>(null)
  const isStill = useReducedMotion()
  const still = { initial: false, transition: { duration: 0 } } as const

  const returnFocus = (event: Event) => {
    const element = focusedBefore.current
    if (!(element instanceof HTMLElement) || !element.isConnected) return
    event.preventDefault()
    element.focus()
  }

  return (
    <GlobalModalLayerContext.Provider value={layer}>
      <Primitive.Root open={open} onOpenChange={onOpenChange}>
        <LazyMotion features={domAnimation}>
          <AnimatePresence>
            {open && (
              <Primitive.Portal forceMount>
                <Primitive.Overlay asChild forceMount>
                  <m.div
                    style={layer.backdrop}
                    data-testid={`${testId}-backdrop`}
                    className="lds-navigation-dialog__backdrop"
                    initial={{ opacity: 0 }}
                    animate={{ opacity: 1 }}
                    exit={{ opacity: 0 }}
                    {...(isStill && still)}
                  />
                </Primitive.Overlay>
                <Primitive.Content
                  forceMount
                  {...describedOnlyWhen(props.description)}
                  // A press beside the surface is for the backdrop, which closes the dialog.
                  style={{ ...layer.content, pointerEvents: 'none' }}
                  aria-modal
                  data-testid={`${testId}-layer`}
                  data-lds-component="navigation-dialog"
                  className="lds-navigation-dialog__layer"
                  onEscapeKeyDown={onEscapeKeyDown}
                  onOpenAutoFocus={() => {
                    focusedBefore.current = document.activeElement
                  }}
                  onCloseAutoFocus={returnFocus}
                >
                  <m.div
                    data-testid={`${testId}-surface`}
                    className="lds-navigation-dialog__surface"
                    initial={{ opacity: 0, scale: 0.985, y: 6 }}
                    animate={{ opacity: 1, scale: 1, y: 0 }}
                    exit={{ opacity: 0, scale: 0.985, y: 4 }}
                    transition={SPRING}
                    {...(isStill && still)}
                  >
                    <aside
                      data-testid={`${testId}-navigation`}
                      className="lds-navigation-dialog__navigation"
                    >
                      {props.navigation}
                    </aside>
                    <main className={cn('lds-navigation-dialog__content', props.contentClassName)}>
                      {props.children}
                    </main>
                    <DialogCloseButton
                      label={props.closeLabel}
                      className="lds-navigation-dialog__close"
                    />
                    <Primitive.Title className="sr-only">{props.title}</Primitive.Title>
                    {props.description && (
                      <Primitive.Description className="sr-only">
                        {props.description}
                      </Primitive.Description>
                    )}
                  </m.div>
                </Primitive.Content>
              </Primitive.Portal>
            )}
          </AnimatePresence>
        </LazyMotion>
      </Primitive.Root>
    </GlobalModalLayerContext.Provider>
  )
}
