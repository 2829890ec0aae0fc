import { X } from 'lucide-react'
import { type SyntheticEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { Button, Spinner } from '../controls'
import { useModalPortalLayerStyles } from '../overlays'
import './fullscreen-image.css'
import { lockBodyScroll, markFullscreenOverlayOpen } from './fullscreen-overlay-marker'

/** These need no loader the next time. */
const loadedFullscreenSrcSet = new Set<string>()

export interface FullscreenImageOverlayProps {
  /** Whether the overlay exists at all, shown or hidden. */
  mounted?: boolean
  open: boolean
  onOpenChange: (open: boolean) => void
  src: string
  alt: string
  closeLabel: string
}

/** One whole image over the whole window. Escape, a click anywhere or its close button closes it. */
export function FullscreenImageOverlay({ mounted = true, ...props }: FullscreenImageOverlayProps) {
  return mounted ? createPortal(<ImageLayer {...props} />, document.body) : null
}

function ImageLayer({ open, onOpenChange, src, alt, closeLabel }: FullscreenImageOverlayProps) {
  const { overlayStyle } = useModalPortalLayerStyles()
  const layerRef = useRef<HTMLDivElement>(null)
  const closeButtonRef = useRef<HTMLButtonElement>(null)
  const [settledSrc, setSettledSrc] = useState('')
  const loading = settledSrc !== src && !loadedFullscreenSrcSet.has(src)
  const close = useEffectEvent(() => onOpenChange(false))

  useEffect(() => {
    const layer = layerRef.current
    if (!open || !layer) return
    const isInside = (target: EventTarget | null) => target instanceof Node && layer.contains(target)
    const listening = new AbortController()
    const early = { capture: true, signal: listening.signal }
    document.addEventListener(
      'keydown',
      (event) => {
        if (event.key === 'Tab') event.preventDefault()
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopImmediatePropagation()
        close()
      },
      early,
    )
    // At the window, before the dialog or panel around the opener hears of them: it would take the focus back, close, or count
    // a press in here as one of its own and miss the next one outside.
    const keepFromBelow = (event: PointerEvent | FocusEvent) => {
      if (isInside(event.target) || isInside(event.relatedTarget)) event.stopImmediatePropagation()
    }
    for (const type of ['pointerdown', 'focusin', 'focusout'] as const) window.addEventListener(type, keepFromBelow, early)

    const focusedBefore = document.activeElement
    closeButtonRef.current?.focus()
    const unmark = markFullscreenOverlayOpen()
    const unlockScroll = lockBodyScroll()
    return () => {
      if (focusedBefore instanceof HTMLElement) focusedBefore.focus({ preventScroll: true })
      listening.abort()
      unmark()
      unlockScroll()
    }
  }, [open])

  return (
    <div
      ref={layerRef}
      role="dialog"
      aria-modal
      aria-label={alt || undefined}
      data-state={open ? 'open' : 'closed'}
      inert={!open}
      className="fullscreen-image"
      style={overlayStyle}
      // Events of this layer also reach the components around the opener.
      onDoubleClick={stop}
      onContextMenu={stop}
      onClick={(event) => {
        event.preventDefault()
        event.stopPropagation()
        onOpenChange(false)
      }}
    >
      {loading && <Spinner size={32} className="absolute" />}
      <img
        src={src}
        alt={alt}
        draggable={false}
        data-loading={loading || undefined}
        onLoad={() => {
          loadedFullscreenSrcSet.add(src)
          setSettledSrc(src)
        }}
        onError={() => setSettledSrc(src)}
      />
      <Button
        ref={closeButtonRef}
        type="button"
        variant="overlay"
        size="iconLg"
        round
        aria-label={closeLabel}
        className="absolute top-4 right-4"
      >
        <X />
      </Button>
    </div>
  )
}

const stop = (event: SyntheticEvent) => event.stopPropagation()
