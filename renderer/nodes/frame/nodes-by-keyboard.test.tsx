/*
 * Drives a canvas of seven nodes with real key presses and checks focus, selection, positions and
 * connections. Each test builds its own canvas through one helper, then starts with Tab, which
 * lands on the story node. The expected numbers rest on the places given in that helper.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { followCanvasKeyboard } from '../../workbench/keyboard/follow-canvas-keyboard'
import { renderNodes } from '../test-nodes'

const node = (id: string, type: string, x: number, y: number) =>
  createSampleWindow({ id, type, title: id, x, y, width: 200, height: 120, data: {} })

/** A story and a script beside it, with notes below. */
async function openCanvas() {
  // The notes stand in a row at x 0, 230, 460, 690 and 920, which leaves gaps of 30 between nodes
  // 200 wide.
  const notes = Array.from({ length: 5 }, (_, index) => node(`note ${index}`, 'text-editor', index * 230, 400))
  const nodes = [node('story', 'text-editor', 100, 50), node('script', 'script', 500, 60), ...notes]
  const view = await renderNodes(nodes, {}, <button type="button">After</button>)
  view.editor.containerRef.current = document.body as HTMLDivElement
  onTestFinished(followCanvasKeyboard(view.editor))
  // Looks upwards from the focused element, so a control inside a node counts as that node too.
  const focused = () => document.activeElement?.closest<HTMLElement>('[data-canvas-window]')?.dataset.nodeId
  // Joins its arguments into one sequence, so a shared piece such as the connecting keys can be
  // put between others.
  const press = (...keys: string[]) => userEvent.keyboard(keys.join(''))
  return { ...view, focused, press }
}

test('all nodes are one stop of the Tab key, with the controls of only one of them', async () => {
  const { editor, screen, focused } = await openCanvas()
  const after = screen.getByText('After')
  await userEvent.tab()
  expect(document.activeElement).toHaveAccessibleName('Text story')
  await userEvent.tab()
  await expect.element(screen.getByRole('button', { name: 'Rename' }).first()).toHaveFocus()
  // Tabs through however many controls the story has; the limit of nine ends the loop if focus
  // never leaves it.
  for (let stops = 0; focused() === 'story' && stops < 9; stops++) await userEvent.tab()
  await expect.element(after).toHaveFocus()

  editor.selectWindow('note 2')
  await expect.element(screen.getByRole('group', { name: 'Text note 2' })).toHaveAttribute('tabindex', '0')
  // Going backwards from the button must enter at the marked node, not at the last one in the
  // page.
  await userEvent.tab({ shift: true })
  expect(focused()).toBe('note 2')
})

test('arrow keys go to the next node, and move it in one step for undo', async () => {
  const { editor, focused, press } = await openCanvas()
  // Steps join for undo while they follow each other quickly, which a busy machine can't promise.
  vi.useFakeTimers({ toFake: ['Date'] })
  // Gives back the real clock even when an expectation below fails.
  onTestFinished(() => void vi.useRealTimers())
  const placeOf = (id: string) => editor.documentRef.current.windows.find((window) => window.id === id)
  await userEvent.tab()
  await press('{Control>}{ArrowRight}{/Control}')
  expect([focused(), editor.get().selectedWindowId]).toEqual(['script', 'script'])
  // Two plain presses add 10 each to x, from 500 to 520, and one with Shift adds 100 to y, from 60
  // to 160.
  await press('{ArrowRight}{ArrowRight}{Shift>}{ArrowDown}{/Shift}')
  expect(placeOf('script')).toMatchObject({ x: 520, y: 160 })
  // A single undo has to take back all three moves.
  editor.undo()
  expect(placeOf('script')).toMatchObject({ x: 500, y: 60 })

  // Shift adds the story to the selection instead of replacing it, so the next arrow moves both
  // nodes up by 10.
  await press('{Control>}{Shift>}{ArrowLeft}{/Shift}{/Control}')
  expect(editor.get().selectedWindowIds).toEqual(['script', 'story'])
  await press('{ArrowUp}')
  expect([placeOf('script')?.y, placeOf('story')?.y]).toEqual([50, 40])
})

test('a connection is drawn with the keyboard, and found again to be deleted', async () => {
  const { editor, press } = await openCanvas()
  // Control is held for the letter and the arrow, and released before Enter.
  const connect = '{Control>}l{ArrowRight}{/Control}{Enter}'
  const lines = () => editor.documentRef.current.connections.map(({ fromWindowId, toWindowId }) => [fromWindowId, toWindowId])
  await userEvent.tab()
  await press('{Enter}', connect)
  expect(lines()).toEqual([['story', 'script']])
  // The same keys over an existing connection must reach that connection, so that Delete removes
  // it and leaves no line.
  await press('{Control>}{ArrowLeft}{/Control}', connect, '{Delete}')
  expect(lines()).toEqual([])
})
