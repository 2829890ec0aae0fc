/*
 * Puts either the mask editor or a bare canvas on the page and paints on it with synthetic pointer
 * events. Both views go through show, which waits until they are painted. The editor first gets
 * ninety-nine strokes, so that paint then adds the hundredth; the bare canvas gets the same moves
 * and draws one segment for each. The three functions at the end go on window, because the bench
 * calls them by name from outside, a show function before paint.
 */
import '../../renderer/all-texts'
import '../page.css'
import { type PointerEvent, type ReactNode, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { TooltipProvider } from '../../renderer/foundation/overlays'
import { I18nProvider } from '../../renderer/foundation/texts/i18n'
import { ImageMaskEditor } from '../../renderer/image-editing/mask/mask-editor'
import type { MaskStroke } from '../../renderer/image-editing/mask/mask-strokes'
import { createDrawing, encodePng } from '../../renderer/image-editing/results/drawing'

const SIZE = { width: 4096, height: 4096 }
const SHOWN = { width: 450, height: 450 }
/**
 * Canvas pixels to a CSS pixel: 4096 / 450 is about 9.1, so the line of 32 CSS pixels is about 291
 * canvas pixels wide.
 */
const SCALE = SIZE.width / SHOWN.width
const PAINT_MS = 3000

const root = createRoot(document.getElementById('root')!)
const picture = createPicture()
/**
 * The length of the last list that the editor handed to onChange, kept outside React so that
 * showEditor can read it.
 */
let painted = 0

async function showEditor() {
  await show(<Editor sourceUrl={await picture} />)
  for (let stroke = 1; stroke < 100; stroke++) {
    point('pointerdown', stroke, 0)
    for (let step = 1; step <= 40; step++) point('pointermove', stroke, step)
    // Renders the longer list at once, so that the editor has it as its strokes before the next
    // one begins.
    flushSync(() => point('pointerup', stroke, 40))
  }
  await nextFrame()
  if (painted !== 99) throw new Error(`The editor holds ${painted} strokes.`)
}

function Editor({ sourceUrl }: { sourceUrl: string }) {
  const [strokes, setStrokes] = useState<readonly MaskStroke[]>([])
  function change(next: readonly MaskStroke[]) {
    painted = next.length
    setStrokes(next)
  }
  return <ImageMaskEditor {...{ sourceUrl, strokes }} sourceSize={SIZE} previewSize={SHOWN} disabled={false} onChange={change} />
}

const showBareCanvas = () => show(<canvas {...SIZE} style={SHOWN} onPointerMove={drawSegment} />)

function drawSegment({ currentTarget, clientX, clientY }: PointerEvent<HTMLCanvasElement>) {
  const surface = currentTarget.getContext('2d')!
  Object.assign(surface, { lineWidth: 32 * SCALE, lineCap: 'round' })
  surface.beginPath()
  surface.moveTo(clientX * SCALE, clientY * SCALE)
  surface.lineTo((clientX + 5) * SCALE, (clientY + 5) * SCALE)
  surface.stroke()
}

async function show(content: ReactNode) {
  flushSync(() =>
    root.render(
      <I18nProvider>
        <TooltipProvider>
          <div style={{ width: SHOWN.width }}>{content}</div>
        </TooltipProvider>
      </I18nProvider>,
    ),
  )
  // A made-up pointer can't be captured.
  document.querySelector('canvas')!.setPointerCapture = () => {}
  // The bare canvas comes without an image, and then there is nothing to wait for.
  await document.querySelector('img')?.decode()
  await nextFrame()
}

async function paint() {
  point('pointerdown', 100, 0)
  // One move a frame for three seconds, timed by the frames' own timestamps.
  for (let start = await nextFrame(), now = start, step = 1; now - start < PAINT_MS; now = await nextFrame())
    point('pointermove', 100, step++)
}

/** Each stroke runs along a circle of its own. */
function point(type: string, stroke: number, step: number) {
  // The hundredth stroke has a radius of 200, which stays within the 225 from the centre to the
  // edge. Forty steps turn by 1.6 radians, about a quarter of the circle.
  const [radius, angle] = [2 * stroke, stroke + step / 25]
  const place = { clientX: SHOWN.width / 2 + radius * Math.cos(angle), clientY: SHOWN.height / 2 + radius * Math.sin(angle) }
  document.querySelector('canvas')!.dispatchEvent(new globalThis.PointerEvent(type, { bubbles: true, ...place }))
}

async function createPicture(): Promise<string> {
  const drawing = createDrawing(SIZE)
  drawing.fillStyle = 'teal'
  drawing.fillRect(0, 0, SIZE.width, SIZE.height)
  return URL.createObjectURL(await encodePng(drawing))
}

const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))

Object.assign(window, { showEditor, showBareCanvas, paint })
