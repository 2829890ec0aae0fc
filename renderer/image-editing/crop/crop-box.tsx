import { type PointerEvent, useRef, useState } from 'react'
import type { ImagePoint, ImageRect, ImageSize } from '#schema/generation/image-edit-layout'
import {
  type CropPointerAction,
  cropPointerCursor,
  type CropRatioId,
  moveImageCropRect,
  resizeImageCropRect,
  resolveCropPointerAction,
} from '#interface-rules/image-editing/crop-geometry'
import { useI18n } from '../../foundation/texts/i18n'
import { placeInPercent } from '../dialogs/place-in-percent'

interface CropBoxProps {
  rect: ImageRect
  image: ImageSize
  ratioId: CropRatioId
  disabled: boolean
  onChange: (rect: ImageRect) => void
}

interface Drag {
  pointerId: number
  action: CropPointerAction
  from: ImagePoint
  rect: ImageRect
}

/** Lies over the picture, and darkens what is cut away. */
export function CropBox({ rect, image, ratioId, disabled, onChange }: CropBoxProps) {
  const { t } = useI18n()
  const stage = useRef<HTMLDivElement>(null)
  const drag = useRef<Drag>(null)
  const [action, setAction] = useState<CropPointerAction>('move')
  const place = placeInPercent(rect, image)

  function start(event: PointerEvent) {
    if (event.button !== 0 || drag.current || disabled) return
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { pointerId: event.pointerId, action: actionAt(event), from: { x: event.clientX, y: event.clientY }, rect }
    setAction(drag.current.action)
  }

  function move(event: PointerEvent) {
    const held = drag.current
    if (!held) return setAction(actionAt(event))
    const shown = stage.current?.getBoundingClientRect()
    if (!shown || event.pointerId !== held.pointerId) return
    const delta = {
      x: ((event.clientX - held.from.x) * image.width) / shown.width,
      y: ((event.clientY - held.from.y) * image.height) / shown.height,
    }
    onChange(
      held.action === 'move'
        ? moveImageCropRect(held.rect, delta, image)
        : resizeImageCropRect(held.rect, held.action, delta, image, ratioId),
    )
  }

  function end(event: PointerEvent) {
    if (event.pointerId !== drag.current?.pointerId) return
    drag.current = null
    setAction(actionAt(event))
  }

  return (
    <>
      <div ref={stage} aria-hidden className="pointer-events-none absolute inset-0 overflow-hidden">
        <div className="crop-shade" style={place} />
      </div>
      <div
        role="group"
        aria-label={t('canvas.imageEditor.crop.moveArea')}
        aria-disabled={disabled}
        className="crop-box"
        style={{ ...place, cursor: disabled ? 'not-allowed' : cropPointerCursor(action) }}
        onPointerDown={start}
        onPointerMove={move}
        onPointerUp={end}
        onPointerCancel={end}
      />
    </>
  )
}

function actionAt({ clientX, clientY, currentTarget }: PointerEvent): CropPointerAction {
  return resolveCropPointerAction({ x: clientX, y: clientY }, currentTarget.getBoundingClientRect())
}
