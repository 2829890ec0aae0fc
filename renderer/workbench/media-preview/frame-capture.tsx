/*
 * Shows the capture side of a frame inspection: a button that starts a capture and a line that
 * tells how the last one ended. Both hold no state and read everything from the inspection passed
 * in, so they agree as long as they get the same one.
 */
import { ImagePlus } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import type { FrameInspection } from './use-frame-inspection'

export function FrameCaptureButton({ inspection }: { inspection: FrameInspection }) {
  const { t } = useI18n()
  const { metadata, metadataFailed, isCapturing, capture } = inspection
  // The order matters, as a later match replaces an earlier one. When reading fails, metadata
  // stays null too, so the failure must come last or the tooltip would go on saying that frames
  // are being read.
  let explanation = t('canvas.frameInspector.captureDescription')
  if (isCapturing) explanation = t('canvas.frameInspector.capturing')
  if (!metadata) explanation = t('canvas.frameInspector.preparing')
  if (metadataFailed) explanation = t('canvas.frameInspector.metadataFailed')
  return (
    // A button that can't be pressed hears of no pointer; the box around it does, and tells why.
    <WithTooltip tooltip={explanation} side="top" align="end">
      <span className="inline-flex">
        <Button
          type="button"
          variant="secondary"
          iconLeft={<ImagePlus />}
          loading={isCapturing}
          disabled={!metadata}
          onClick={() => void capture()}
        >
          {t(isCapturing ? 'canvas.frameInspector.capturing' : 'canvas.frameInspector.title')}
        </Button>
      </span>
    </WithTooltip>
  )
}

export function FrameCaptureStatus({ inspection }: { inspection: FrameInspection }) {
  const { t } = useI18n()
  const { metadataFailed, captureFailed, capturedIndex } = inspection
  // A failed capture is named before unreadable metadata.
  const failure =
    (captureFailed && t('canvas.frameInspector.captureFailed')) || (metadataFailed && t('canvas.frameInspector.metadataFailed'))
  // Compared with null because index 0 is a real frame: it must show as number 1, not as nothing.
  const success =
    capturedIndex !== null && `${t('canvas.frameInspector.captured')} · ${t('canvas.frameInspector.currentFrame')} ${capturedIndex + 1}`
  return (
    <p
      role="status"
      data-failed={Boolean(failure)}
      className="min-h-4.5 text-end text-xs text-fg-secondary data-[failed=true]:text-fg-danger"
    >
      {failure || success}
    </p>
  )
}
