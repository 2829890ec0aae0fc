/*
 * Lets the user paint mask strokes over a preview of the picture, with brush size, undo, redo and
 * clear. Strokes are kept in source pixels, while the canvas they show on may be smaller, so each
 * drawing goes through a scaled surface. A stroke in progress lives in a ref and is drawn as the
 * pointer moves; it reaches the parent through onChange only when it ends. The canvas isn't
 * redrawn when the strokes prop changes, so the handlers here keep the drawing and the list in
 * step.
 */
import { Brush, Redo2, Trash2, Undo2 } from 'lucide-react'
import { type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { type ImageSize, scaleImageSize } from '#schema/generation/image-edit-layout'
import { Button, type ButtonProps, classNames, Slider } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { ControlTooltip } from '../../generation-controls'
import { ImageEditingPreview, PreviewImage } from '../dialogs/workbench-dialog'
import { extendStroke, type MaskStroke, pointerToImagePoint, showStroke } from './mask-strokes'

interface ImageMaskEditorProps {
  sourceUrl: string
  sourceSize: ImageSize
  previewSize: ImageSize
  /** Only the editor changes them. */
  strokes: readonly MaskStroke[]
  disabled: boolean
  onChange: (strokes: readonly MaskStroke[]) => void
}

/** In pixels of the screen. */
const BRUSH = { min: 8, max: 80, first: 32 }
const EDGE = 1.5
/** A layer is copied whole for each frame, so it has no more pixels than a screen shows of it. The mask is drawn anew at full size. */
const MAX_LAYER_SIDE = 1280

export function ImageMaskEditor({ sourceUrl, sourceSize, previewSize, strokes, disabled, onChange }: ImageMaskEditorProps) {
  const { t } = useI18n()
  const [brushSize, setBrushSize] = useState(BRUSH.first)
  // The stroke undone last is at the end, which is where redo takes from.
  const [undone, setUndone] = useState<readonly MaskStroke[]>([])
  const layer = useRef<HTMLCanvasElement>(null)
  const ring = useRef<HTMLDivElement>(null)
  // A ref, so that pointer moves cause no render. While it is set, it also keeps a second pointer
  // from starting a stroke.
  const active = useRef<{ pointerId: number; stroke: MaskStroke }>(null)
  const brushLabel = t('canvas.imageEditor.mask.brushSize')
  // Turns the edge from screen pixels into source pixels: with a source 3000 wide shown at 600,
  // 1.5 becomes 7.5.
  const edge = (EDGE * sourceSize.width) / previewSize.width
  // A source of 4000 by 3000 is scaled by 1280 / 4000 = 0.32 to 1280 by 960. The cap of 1 keeps
  // small pictures from being enlarged.
  const layerSize = scaleImageSize(sourceSize, Math.min(1, MAX_LAYER_SIDE / Math.max(sourceSize.width, sourceSize.height)))

  function getSurface() {
    const surface = layer.current?.getContext('2d')
    // Lets callers draw in source pixels. It is set on every call because a canvas loses its
    // transform when it is resized, and setTransform replaces the old one, so repeated calls don't
    // add up.
    surface?.setTransform(layerSize.width / sourceSize.width, 0, 0, layerSize.height / sourceSize.height, 0, 0)
    return surface
  }

  function startStroke(event: PointerEvent<HTMLCanvasElement>) {
    if (disabled || event.button !== 0 || active.current) return
    // The brush is measured on the screen but stored in source pixels: 32 on a canvas shown 600
    // wide, with a source of 3000, gives a stroke 160 wide.
    const width = (brushSize * sourceSize.width) / event.currentTarget.getBoundingClientRect().width
    active.current = { pointerId: event.pointerId, stroke: { points: [], width } }
    // With the pointer captured, moves and the release still arrive here when it leaves the
    // canvas.
    event.currentTarget.setPointerCapture(event.pointerId)
    // Adds the first point at once, so a click without a move paints too. The active stroke has to
    // be set before this.
    followPointer(event)
  }

  function followPointer(event: PointerEvent<HTMLCanvasElement>) {
    const shown = event.currentTarget.getBoundingClientRect()
    // The ring follows the pointer even when nothing is being painted, so this comes before the
    // check for an active stroke.
    ring.current?.style.setProperty('transform', `translate(${event.clientX - shown.x}px, ${event.clientY - shown.y}px)`)
    const surface = getSurface()
    if (!surface || active.current?.pointerId !== event.pointerId) return
    extendStroke(surface, active.current.stroke, edge, pointerToImagePoint(event, shown, sourceSize))
  }

  function finishStroke(event: PointerEvent) {
    // Release, cancel and lost capture all end up here, and one stroke can set off more than one
    // of them. The first clears the active stroke, so the later ones do nothing and the stroke is
    // added once.
    if (active.current?.pointerId !== event.pointerId) return
    onChange([...strokes, active.current.stroke])
    active.current = null
    // A new stroke ends the chance to redo the ones undone before it.
    setUndone([])
  }

  function draw(shown: readonly MaskStroke[]) {
    const surface = getSurface()
    surface?.clearRect(0, 0, sourceSize.width, sourceSize.height)
    if (surface) for (const stroke of shown) showStroke(surface, stroke, edge)
  }

  // Paints the strokes that were already there when the editor opened. It runs once, on mount;
  // after that the handlers do the drawing.
  const drawFirst = useEffectEvent(() => draw(strokes))
  useEffect(() => drawFirst(), [])

  // Undo on strokes A, B leaves A and puts B in the undone list; a second undo leaves none, with
  // B, A undone, and redo brings A back first. Clear empties both lists, so it can't be undone. A
  // stroke in progress is dropped, as the redraw has wiped it from the canvas.
  function show(next: readonly MaskStroke[], nextUndone: readonly MaskStroke[]) {
    draw(next)
    active.current = null
    setUndone(nextUndone)
    onChange(next)
  }

  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-3">
      <ImageEditingPreview size={previewSize} className="overflow-hidden">
        <PreviewImage src={sourceUrl} />
        <canvas
          ref={layer}
          {...layerSize}
          aria-label={t('canvas.imageEditor.mask.paintArea')}
          className={classNames('mask-layer', disabled ? 'cursor-not-allowed' : 'cursor-none')}
          onPointerDown={startStroke}
          onPointerEnter={followPointer}
          onPointerMove={followPointer}
          onPointerUp={finishStroke}
          onPointerCancel={finishStroke}
          onLostPointerCapture={finishStroke}
        />
        {!disabled && <div ref={ring} className="brush-ring" style={{ width: brushSize, height: brushSize }} />}
      </ImageEditingPreview>
      <div className="flex items-center gap-2 text-fg-secondary">
        <Brush size={16} />
        {brushLabel}
        <Slider
          label={brushLabel}
          className="mr-auto ml-2 w-48"
          min={BRUSH.min}
          max={BRUSH.max}
          value={brushSize}
          disabled={disabled}
          onValueChange={setBrushSize}
        />
        <MaskTool
          label={t('canvas.toolbar.undo')}
          iconLeft={<Undo2 />}
          disabled={disabled || strokes.length === 0}
          onClick={() => show(strokes.slice(0, -1), [...undone, ...strokes.slice(-1)])}
        />
        <MaskTool
          label={t('canvas.toolbar.redo')}
          iconLeft={<Redo2 />}
          disabled={disabled || undone.length === 0}
          onClick={() => show([...strokes, ...undone.slice(-1)], undone.slice(0, -1))}
        />
        <MaskTool
          label={t('canvas.imageEditor.mask.clear')}
          iconLeft={<Trash2 />}
          disabled={disabled || strokes.length === 0}
          onClick={() => show([], [])}
        />
      </div>
    </div>
  )
}

/**
 * The button shows only an icon, so the label serves as both its tooltip and its accessible name.
 */
function MaskTool({ label, ...props }: ButtonProps & { label: string }) {
  return (
    <ControlTooltip content={label} side="top">
      <Button type="button" variant="ghost" size="icon" aria-label={label} {...props} />
    </ControlTooltip>
  )
}
