/*
 * Renders a clickable thumbnail together with a full-screen overlay of the same image. One piece
 * of state drives both: a click, Enter or Space on the thumbnail opens the view, the overlay
 * changes the state through its own callback, and an effect reports it to the caller.
 */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { classNames } from '../controls'
import './fullscreen-image.css'
import { FullscreenImageOverlay } from './fullscreen-image-overlay'

export interface ImageFullScreenProps {
  src: string
  alt: string
  /** What opens the view; without it, the image itself, covering the element. */
  children?: ReactNode
  /** Hears of the closed state first. */
  onOpenChange?: ((open: boolean) => void) | undefined
  closeLabel: string
  className?: string | undefined
}

/** A thumbnail that opens into a view of the whole image. */
export function ImageFullScreen({ src, alt, children, onOpenChange, closeLabel, className }: ImageFullScreenProps) {
  // Null means not opened yet. The overlay is mounted from the first opening on and stays mounted
  // while closed.
  const [open, setOpen] = useState<boolean | null>(null)
  const report = useEffectEvent((isOpen: boolean) => onOpenChange?.(isOpen))
  useEffect(() => {
    report(open ?? false)
  }, [open])
  return (
    <>
      <div
        role="button"
        tabIndex={0}
        aria-label={alt || undefined}
        className={classNames('image-full-screen', className)}
        onClick={() => setOpen(true)}
        onKeyDown={(event) => {
          // Keys pressed in a focusable child bubble up to here and must not open the view. For
          // Space, preventDefault also stops the page from scrolling.
          if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
          event.preventDefault()
          setOpen(true)
        }}
      >
        {children ?? <img src={src} alt={alt} draggable={false} className="size-full object-cover" />}
      </div>
      <FullscreenImageOverlay
        mounted={open !== null}
        open={open === true}
        onOpenChange={setOpen}
        src={src}
        alt={alt}
        closeLabel={closeLabel}
      />
    </>
  )
}
