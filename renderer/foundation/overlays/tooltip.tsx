import { Tooltip as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classNames } from '../controls/class-names'
import { usePortalContentLayerStyle } from './portal-layer'
import './surface.css'

export function TooltipProvider({ delayDuration = 400, ...props }: ComponentProps<typeof Primitive.Provider>) {
  return <Primitive.Provider delayDuration={delayDuration} {...props} />
}

export const Tooltip = Primitive.Root

export const TooltipTrigger = Primitive.Trigger

export interface TooltipContentProps extends ComponentProps<typeof Primitive.Content> {
  container?: HTMLElement | null | undefined
}

export function TooltipContent({ container, sideOffset = 6, style, className, ...props }: TooltipContentProps) {
  const layerStyle = usePortalContentLayerStyle()
  return (
    <Primitive.Portal container={container}>
      <Primitive.Content
        data-slot="tooltip-content"
        collisionPadding={8}
        {...props}
        sideOffset={sideOffset}
        className={classNames('tooltip', className)}
        style={{ ...style, ...layerStyle }}
      />
    </Primitive.Portal>
  )
}
