import { Play } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { ImageWithFallback, MediaPlayer, mediaPlayerLabels, useAbsence } from '../../foundation/media'
import { usePortalContentLayerStyle } from '../../foundation/overlays'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { ExpandableBottomPanel } from '../../foundation/overlays/expandable-bottom-panel'
import { useClosedPanel } from '../../foundation/overlays/use-closed-panel'
import type { CanvasNodeMediaPreviewDetails } from './media-preview-details'
import { readCanvasNodeMediaPreviewRect, type ScreenRect } from './preview-rect'
import type { CaptureHandler } from './use-frame-inspection'
import { VideoFrameInspector } from './video-frame-inspector'

export interface CanvasNodeMediaPreviewRecord extends CanvasNodeMediaPreviewDetails {
  /** Where the node's content was when the preview was opened. */
  anchorRect: ScreenRect
  /** The node's. */
  title: string
  windowId: string
}

export interface CanvasNodeMediaPreviewProps {
  preview: CanvasNodeMediaPreviewRecord
  /** The preview is back on its node and can be taken away. */
  onClosed: () => void
  onFrameCaptured?: CaptureHandler | undefined
}

/** Shows a node's media large. It grows out of the node and shrinks back onto it. */
export function CanvasNodeMediaPreview({ preview, onClosed, onFrameCaptured }: CanvasNodeMediaPreviewProps) {
  const { t } = useI18n()
  const [anchor, setAnchor] = useState(preview.anchorRect)
  const [stage, setStage] = useState<'opening' | 'open' | 'closing'>('opening')
  const panel = useRef<HTMLElement>(null)
  // Also above a drawer that it was opened from.
  const layerStyle = usePortalContentLayerStyle()

  useEffect(() => {
    // The first frame shows the panel on its node; only then can it be seen to grow.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setStage('open'))
    })
    // Its keys work at once.
    if (!panel.current?.contains(document.activeElement)) panel.current?.focus({ preventScroll: true })
    return () => cancelAnimationFrame(frame)
  }, [])
  useClosedPanel(panel, stage === 'closing', onClosed)

  function requestExpanded(next: boolean) {
    if (next || stage !== 'open') return
    // The node may have moved.
    setAnchor(readCanvasNodeMediaPreviewRect(preview.windowId) ?? anchor)
    setStage('closing')
  }

  // Escape belongs to the preview alone. The drawer beneath listens for it on the whole document, so this comes before.
  const closeOnEscape = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || stage !== 'open' || !panel.current?.contains(event.target as Node)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    requestExpanded(false)
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => closeOnEscape(event)
    window.addEventListener('keydown', listener, { capture: true })
    return () => window.removeEventListener('keydown', listener, { capture: true })
  }, [])

  return (
    <ExpandableBottomPanel
      ref={panel}
      style={layerStyle}
      tabIndex={-1}
      aria-label={preview.title}
      collapsedLeft={anchor.left + anchor.width / 2}
      collapsedTop={anchor.top}
      collapsedWidth={anchor.width}
      collapsedHeight={anchor.height}
      collapsedMaxHeight={anchor.height}
      expanded={stage === 'open'}
      onExpandedChange={requestExpanded}
      expandLabel={t('canvas.prompt.panel.maximize')}
      collapseLabel={t('canvas.prompt.panel.minimize')}
      firstRow={<CutText className="px-1 font-semibold">{preview.title}</CutText>}
    >
      <div className="min-h-0 flex-1">
        <PreviewMedia preview={preview} onFrameCaptured={onFrameCaptured} />
      </div>
    </ExpandableBottomPanel>
  )
}

function PreviewMedia({ preview, onFrameCaptured }: Pick<CanvasNodeMediaPreviewProps, 'preview' | 'onFrameCaptured'>) {
  const { t } = useI18n()
  const { kind, src, poster, title, videoBlobHash } = preview
  const absence = useAbsence(src)
  if (kind === 'image') return <ImageWithFallback src={src} alt={title} sourceDetail="original" className="size-full object-contain" />
  if (videoBlobHash && onFrameCaptured && !absence) {
    return <VideoFrameInspector src={src} poster={poster} title={title} videoBlobHash={videoBlobHash} onFrameCaptured={onFrameCaptured} />
  }
  return (
    <MediaPlayer
      kind="video"
      src={src}
      poster={poster}
      posterAlt={title}
      placeholder={<Play size={48} className="text-fg-muted" />}
      labels={mediaPlayerLabels(t, 'video')}
      className="rounded-lg bg-well"
      mediaClassName="object-contain!"
    />
  )
}
