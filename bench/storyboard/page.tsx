/*
 * Puts a measure function on the window, which times one activity on either the studio's
 * storyboard or a plain table and returns milliseconds. Each call empties the root, waits for the
 * page to settle and builds its view anew, so nothing is carried over from the call before. Both
 * tables answer to the same class names, so the same scroll and commit code drives them. A drag
 * uses the canvas on both sides, with the script or without it.
 */
import '../../renderer/all-texts'
import '../page.css'
import { type ReactNode, useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { createSampleDocument, createSampleWindow, SAMPLE_TIME } from '#schema/canvas/sample-canvas'
import type { GeneratedScript } from '#schema/production/generated-script'
import { PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { TooltipProvider } from '../../renderer/foundation/overlays'
import { I18nProvider } from '../../renderer/foundation/texts/i18n'
import { AuthProvider } from '../../renderer/library/account/account-context'
import { QueryCacheProvider } from '../../renderer/library/query-cache-provider'
import { CanvasWorkbench } from '../../renderer/project-page/canvas-workbench'
import { createLongScript } from './long-script'

const FRAMES = 180
const SCROLL_PIXELS_PER_FRAME = 20
const COMMITS = 6
/**
 * The fifth column must stay lightingMood, because commit clicks the fifth cell of a row and types
 * a text for it.
 */
const FIELDS = [
  'index',
  'durationSeconds',
  'visualDescription',
  'shotSize',
  'lightingMood',
  'dialogueOrNarration',
  'soundEffect',
  'cameraMotion',
  'finalPrompt',
] as const

// Without a main process the studio keeps its documents in the page's storage, whose writing would block the page.
const stored = new Map<string, string>()
// Replaced on the prototype, so it holds for localStorage and sessionStorage alike. A missing key
// must give null, as the real storage does.
Storage.prototype.getItem = (key) => stored.get(key) ?? null
Storage.prototype.setItem = (key, value) => void stored.set(key, value)

const root = createRoot(document.getElementById('root')!)
/**
 * Without flushSync React could render later, and the time of the plain table would not surely
 * include its drawing.
 */
const show = (content: ReactNode) => flushSync(() => root.render(content))
const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))
/**
 * Lets work that follows a change run out before the next measure starts.
 */
const rest = () => new Promise((resolve) => setTimeout(resolve, 600))

/** In milliseconds: each frame of a scroll or drag, or each opening or commit until it is drawn. */
async function measure(sources: string[], view: 'ours' | 'plain', activity: 'open' | 'scroll' | 'commit' | 'drag'): Promise<number[]> {
  const script = createLongScript(sources)
  // Unmounts the former view, so that its state and its elements can't be found by the selectors
  // of this call.
  show(null)
  await rest()
  if (view === 'ours' || activity === 'drag') await openProject(view === 'ours' ? script : undefined)
  if (activity === 'drag') return drag()

  // The dialog is opened outside the measure; what is timed for it is the change to the tab of the
  // shots.
  const table = view === 'ours' ? await openDialog() : undefined
  const opening = await timeUntilDrawn(async () => {
    if (!table) return show(<PlainTable script={script} />)
    table.focus()
    await find('.shot-row')
  })
  if (activity === 'open') return [opening]
  await rest()
  const area = await find('.shot-table-area')
  // The position is set from the frame's number, so a slow frame doesn't shorten the way: the last
  // of 180 frames stands at 3580 pixels.
  return activity === 'scroll' ? timeFrames((frame) => (area.scrollTop = frame * SCROLL_PIXELS_PER_FRAME)) : commit()
}
Object.assign(window, { measure })

/** The tab of the shots: without a World the assets have no pictures here, so the dialog opens on them. */
async function openDialog(): Promise<HTMLElement> {
  const buttons = [...document.querySelectorAll<HTMLElement>('[data-node-id=script] button')]
  buttons.find(({ textContent }) => textContent === 'Open storyboard')!.click()
  const table = await find('[role=tab][aria-selected=false]')
  await rest()
  return table
}

/**
 * Edits the same cell of the first row six times. Only the key press that commits is timed, not
 * the opening of the field or the typing, and the text grows by one sentence a round, so each
 * commit brings a change.
 */
async function commit(): Promise<number[]> {
  const times: number[] = []
  for (let round = 0; round < COMMITS; round++) {
    ;(await find('.shot-row > :nth-child(5) > button')).click()
    const field = await find('textarea')
    // Past React's own note of the value, as a keystroke goes.
    Reflect.set(HTMLTextAreaElement.prototype, 'value', 'Lamp from the left. '.repeat(round + 1), field)
    field.dispatchEvent(new Event('input', { bubbles: true }))
    await rest()
    times.push(
      await timeUntilDrawn(() => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, bubbles: true }))),
    )
    if (!(await find('.shot-row')).textContent.includes('Lamp from the left')) throw new Error('The edit was not committed.')
  }
  return times
}

/**
 * Presses 20 pixels inside the note, moves one pixel right and down in each frame, and lets go in
 * frame 179.
 */
async function drag(): Promise<number[]> {
  const node = await find('[data-node-id=note] .canvas-node-content')
  const { x, y } = node.getBoundingClientRect()
  const point = (type: string, step: number) =>
    node.dispatchEvent(new MouseEvent(type, { bubbles: true, buttons: 1, clientX: x + 20 + step, clientY: y + 20 + step }))
  const frames = await timeFrames((frame) => point(frame === 0 ? 'mousedown' : frame === FRAMES - 1 ? 'mouseup' : 'mousemove', frame))
  // A drag that moves nothing would give fine times, so the position is checked.
  if (node.getBoundingClientRect().x === x) throw new Error('The node was not dragged.')
  return frames
}

/**
 * Each time runs to the next frame, so even an idle step costs the wait for it, about 17 ms on a
 * screen with 60 frames a second.
 */
async function timeFrames(step: (frame: number) => unknown): Promise<number[]> {
  const times: number[] = []
  for (let frame = 0; frame < FRAMES; frame++) {
    const start = performance.now()
    step(frame)
    await nextFrame()
    times.push(performance.now() - start)
  }
  return times
}

async function timeUntilDrawn(act: () => unknown): Promise<number> {
  await nextFrame()
  const start = performance.now()
  await act()
  // The callback of a frame runs before that frame is painted. Only the second one comes after the
  // change has gone through a paint.
  await nextFrame()
  await nextFrame()
  return performance.now() - start
}

/**
 * Looks again in each frame without a limit, so a selector that never matches keeps the measure
 * waiting for ever.
 */
async function find(selector: string): Promise<HTMLElement> {
  while (!document.querySelector(selector)) await nextFrame()
  return document.querySelector<HTMLElement>(selector)!
}

async function openProject(script: GeneratedScript | undefined) {
  const id = crypto.randomUUID()
  const documentStorageKey = PROJECT_DOCUMENT_STORAGE_PREFIX + id
  const note = createSampleWindow({ id: 'note', x: 100, y: 200, data: { text: 'A keeper counts the lit windows.' } })
  const scriptNode = createSampleWindow({
    id: 'script',
    type: 'script',
    x: 750,
    y: 150,
    width: 569,
    height: 569,
    data: { status: 'succeeded', script },
  })
  // The document must be stored under the project's key before the workbench is shown, since the
  // workbench gets only the key and not the document.
  stored.clear()
  stored.set(documentStorageKey, JSON.stringify(createSampleDocument(script ? [note, scriptNode] : [note])))
  const project = {
    id,
    documentStorageKey,
    workspaceId: 'local',
    name: 'The Keeper',
    activeWorldId: null,
    createdAt: SAMPLE_TIME,
    updatedAt: SAMPLE_TIME,
  }
  const done = async () => {}
  show(
    <I18nProvider>
      <QueryCacheProvider>
        <AuthProvider>
          <TooltipProvider>
            <CanvasWorkbench
              project={project}
              accountKey="anonymous"
              onBack={() => {}}
              onRename={done}
              onActiveWorldChange={done}
              onTouch={() => {}}
            />
          </TooltipProvider>
        </AuthProvider>
      </QueryCacheProvider>
    </I18nProvider>,
  )
  await find('[data-node-id=note]')
  await rest()
}

/**
 * The rows are read from the script at the first render only; a new script needs a new mount,
 * which measure brings about.
 */
function PlainTable({ script }: { script: GeneratedScript }) {
  const [rows, setRows] = useState(() => script.shots.map((shot) => FIELDS.map((field) => String(shot[field] ?? ''))))
  // Row and column of the one open cell, as in 0:4 for the fifth cell of the first row.
  const [edited, setEdited] = useState<string>()
  function commitCell(row: number, column: number, text: string) {
    // Copies the outer array and one row; the other rows stay the same arrays.
    setRows(rows.with(row, rows[row]!.with(column, text)))
    setEdited(undefined)
  }
  return (
    <div className="shot-table-area h-full overflow-auto">
      <table className="w-full table-fixed">
        <tbody>
          {rows.map((texts, row) => (
            <tr key={row} className="shot-row">
              {texts.map((text, column) => (
                <td key={column}>
                  {edited === `${row}:${column}` ? (
                    <textarea defaultValue={text} onKeyDown={({ currentTarget }) => commitCell(row, column, currentTarget.value)} />
                  ) : (
                    <button type="button" className="max-h-24 overflow-clip" onClick={() => setEdited(`${row}:${column}`)}>
                      {text}
                    </button>
                  )}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}
