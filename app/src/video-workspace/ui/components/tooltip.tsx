import * as Primitive from '@radix-ui/react-tooltip'
import type { ReactElement, ReactNode } from 'react'
import { useModalChildLayer } from './modal-layer'

export interface TooltipProps {
  content: ReactNode
  /** The element that the hint is about. */
  children: ReactElement
  side?: 'top' | 'right' | 'bottom' | 'left'
}

/** A hint on hover or keyboard focus. */
export function Tooltip({ content, children, side = 'top' }: TooltipProps) {
  const layer = useModalChildLayer()
  return (
    <Primitive.Provider delayDuration={300}>
      <Primitive.Root>
        <Primitive.Trigger asChild>{children}</Primitive.Trigger>
        <Primitive.Portal>
          <Primitive.Content
            side={side}
            sideOffset={6}
            className="lds-tooltip"
            data-lds-component="tooltip"
            style={layer?.content}
          >
            {content}
            <Primitive.Arrow className="lds-tooltip__arrow" />
          </Primitive.Content>
        </Primitive.Portal>
      </Primitive.Root>
    </Primitive.Provider>
  )
}
