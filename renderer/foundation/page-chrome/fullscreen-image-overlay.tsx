import { X } from 'lucide-react'
import { FocusScope } from 'radix-ui/internal'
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
  const [settledSrc, setSettledSrc] = useState('')
  const loading = settledSrc !== src && !loadedFullscreenSrcSet.has(src)
  const close = useEffectEvent(() => onOpenChange(false))

  useEffect(() => {
    if (!open) return
    const listening = new AbortController()
    const early = { capture: true, signal: listening.signal }
    document.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopImmediatePropagation()
        close()
      },
      early,
    )
    // At the window: the dialog around the opener would otherwise take the press for one of its own and miss the next outside it.
    window.addEventListener(
      'pointerdown',
      (event) => {
        if (layerRef.current?.contains(event.target as Node)) event.stopImmediatePropagation()
      },
      early,
    )
    const unmark = markFullscreenOverlayOpen()
    const unlockScroll = lockBodyScroll()
    return () => {
      listening.abort()
      unmark()
      unlockScroll()
    }
  }, [open])

  const closeButton = (
    <Button type="button" variant="overlay" size="iconLg" round aria-label={closeLabel}>
      <X />
    </Button>
  )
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
      <div className="absolute top-4 right-4">
        {open ? (
          <FocusScope.Root trapped loop>
            {closeButton}
          </FocusScope.Root>
        ) : (
          closeButton
        )}
      </div>
    </div>
  )
}

const stop = (event: SyntheticEvent) => event.stopPropagation()
