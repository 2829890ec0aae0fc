import type { ComponentProps } from 'react'
import { classNames } from '../../foundation/controls'
import './canvas-chrome.css'

/** A bar over the canvas. A press on it starts no gesture of the canvas. */
export function CanvasChromeBar({ className, onPointerDown, ...props }: ComponentProps<'div'>) {
  return (
    <div
      {...props}
      className={classNames('canvas-chrome', className)}
      onPointerDown={(event) => {
        onPointerDown?.(event)
        event.stopPropagation()
      }}
    />
  )
}

export function CanvasChromeRule({ className }: { className?: string }) {
  return <span aria-hidden className={classNames('canvas-chrome-rule', className)} />
}
