import '../../renderer/all-texts'
import '../page.css'
import { createRoot } from 'react-dom/client'
import { createSampleConnection, createSampleWindow } from '#schema/canvas/sample-canvas'
import { TooltipProvider } from '../../renderer/foundation/overlays'
import { I18nProvider } from '../../renderer/foundation/texts/i18n'
import { GenerationTaskMonitor } from '../../renderer/generation-panel/task-monitor/generation-task-monitor'
import { CanvasSurface } from '../../renderer/project-page/canvas-surface'
import { EditorContext } from '../../renderer/workbench/editor/editor-context'
import { createTestEditor } from '../../renderer/workbench/editor/test-editor'
import { generationTaskSlot } from '../../renderer/workbench/features/generation-task-slot'

const [NODES, COLUMNS, COLUMNS_IN_SIGHT] = [500, 25, 5]
const PATIENCE_MS = 20_000
const DRAG_MS = 3000
/** Each run reports once a second, more often than any provider is asked. */
const REPORT_MS = 1000
const DRAGGED = createSampleWindow({ id: 'dragged', x: 300, y: 300, zIndex: NODES + 1, data: { text: 'The rain had not stopped.' } })

const root = createRoot(document.getElementById('root')!)
let editor = createTestEditor()
let running: string[] = []

async function show(runs: number) {
  running = Array.from({ length: runs }, (_, run) => `${Math.floor(run / COLUMNS_IN_SIGHT) * COLUMNS + (run % COLUMNS_IN_SIGHT)}`)
  const windows = Array.from({ length: NODES }, (_, index) => createNode(index))
  const connections = windows.slice(1).map(({ id }, index) => createSampleConnection(`${index}`, id))
  editor = createTestEditor({ windows: [...windows, DRAGGED], connections, viewport: { x: 20, y: 60, zoom: 0.6 } })
  generationTaskSlot.fill(() => ({ retryGenerationTask() {}, stopQueuedGenerationTask: async () => {} }))(editor)
  root.render(
    <I18nProvider key={performance.now()}>
      <TooltipProvider>
        <EditorContext value={editor}>
          <main className="relative h-full overflow-hidden">
            <CanvasSurface />
            <div className="absolute top-4 right-4">
              <GenerationTaskMonitor />
            </div>
          </main>
        </EditorContext>
      </TooltipProvider>
    </I18nProvider>,
  )
  const count = (selector: string) => document.querySelectorAll(selector).length
  const start = performance.now()
  do {
    if ((await nextFrame()) - start > PATIENCE_MS)
      throw new Error(`${count('.developing')} runs and ${count('.node-card img')} pictures are shown.`)
  } while (count('.developing') !== runs || count('.node-card img') < 20)
}

async function drag() {
  let reports = 0
  const report = () =>
    editor.updateWindowDataWithoutHistory(running[reports++ % running.length]!, {
      generationStage: 'polling',
      generationPollAttempt: reports,
    })
  const timer = running.length > 0 ? setInterval(report, REPORT_MS / running.length) : undefined
  editor.handleWindowGestureStart(DRAGGED.id, 'drag')
  for (let start = await nextFrame(), now = start; now - start < DRAG_MS; now = await nextFrame()) {
    const angle = (now - start) / 400
    editor.moveWindow(DRAGGED.id, { x: 800 + 500 * Math.cos(angle), y: 500 + 300 * Math.sin(angle) })
  }
  editor.handleWindowGestureEnd(DRAGGED.id, 'drag')
  clearInterval(timer)
}

function createNode(index: number) {
  const id = `${index}`
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360"><rect width="640" height="360" fill="hsl(${index * 47} 50% 30%)"/></svg>`
  const result = { imageUrl: `data:image/svg+xml,${encodeURIComponent(picture)}`, imageWidth: 640, imageHeight: 360 }
  const run = running.includes(id)
    ? { status: 'generating', generationRunId: id, queuedAt: new Date().toISOString() }
    : { status: 'complete' }
  const place = { x: (index % COLUMNS) * 460, y: Math.floor(index / COLUMNS) * 300, width: 416, height: 234 }
  return createSampleWindow({ id, type: 'image-generation', title: `Shot ${index}`, ...place, data: { prompt: 'Rain', ...result, ...run } })
}

const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))

Object.assign(window, { show, drag })
