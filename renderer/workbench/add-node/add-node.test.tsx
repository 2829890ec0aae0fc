import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { I18nProvider } from '../../foundation/texts/i18n'
import { WORKBENCH_NODE_TYPES } from '../node-types/node-definitions'
import { AddNodeMenu } from './add-node-menu'
import { CanvasContextMenu } from './canvas-context-menu'

/**
 * Reversed on purpose, so that the expected order can only come from the menu's own sorting.
 */
const modules = WORKBENCH_NODE_TYPES.toReversed().map((type) => ({ type, title: type }))

test('each way to choose a type creates one node', async () => {
  const create = vi.fn()
  const screen = await render(<AddNodeMenu modules={modules} onCreateModule={create} />, { wrapper: I18nProvider })
  const script = screen.getByRole('button', { name: 'Production' })
  // A mouse click brings a pointer release and then a click event with a count of 1. Only the
  // release may act, or two nodes would be created.
  await userEvent.click(script)
  expect(create).toHaveBeenCalledExactlyOnceWith(modules.find(({ type }) => type === 'script'))
  ;(script.element() as HTMLElement).focus()
  // Enter brings a click with a count of 0 and no pointer release, so here the click handler has
  // to act.
  await userEvent.keyboard('{Enter}')
  expect(create).toHaveBeenCalledTimes(2)
  // The release of the right button is ignored, so the count stays at 2.
  await userEvent.click(script, { button: 'right' })
  expect(create).toHaveBeenCalledTimes(2)
})

test('types stand in the order of their sections, and what cannot act is not offered', async () => {
  const screen = await render(
    <AddNodeMenu modules={[{ type: 'unknown', title: 'Old' }, ...modules]} onCreateModule={() => {}} onUpload={() => {}} />,
    {
      wrapper: I18nProvider,
    },
  )
  // textContent joins the title and the badge without a space, hence "Storyboard guideOptional".
  // The unknown type falls into no section, and upload is missing because no paste callback is
  // given.
  const names = screen
    .getByRole('button')
    .elements()
    .map((button) => button.textContent)
  expect(names).toEqual([
    ...['Text', 'Production', 'World asset'],
    ...['Image', 'Video', 'Audio', 'Composition'],
    ...['Storyboard guideOptional', 'Director stageOptional'],
  ])
})

/**
 * The canvas is the parent of the menu, so pressBelow counts the presses that bubble out of it. A
 * new screenX makes a new opening, while the canvas point stays at 7,8.
 */
function openContextMenu(fields: { onCreateModule?: () => unknown } = {}) {
  const calls: string[] = []
  const pressBelow = vi.fn()
  const menu = (screenX: number) => (
    <div data-testid="canvas" className="h-200 w-300" onPointerDown={pressBelow}>
      <CanvasContextMenu
        menu={{ screenX, screenY: 20, worldX: 7, worldY: 8 }}
        modules={modules}
        onCreateModule={fields.onCreateModule ?? (() => undefined)}
        onUpload={(point) => calls.push(`upload ${point.x},${point.y}`)}
        onPaste={() => calls.push('paste')}
        onDismiss={() => calls.push('dismiss')}
        onClose={() => calls.push('close')}
      />
    </div>
  )
  return { calls, pressBelow, menu }
}

test('a press elsewhere closes the menu and still reaches the canvas; one inside does neither', async () => {
  await page.viewport(900, 700)
  const { calls, pressBelow, menu } = openContextMenu()
  const screen = await render(menu(30), { wrapper: I18nProvider })
  await userEvent.click(screen.getByText('Add a node'))
  expect([calls, pressBelow.mock.calls.length]).toEqual([[], 0])
  await userEvent.click(screen.getByTestId('canvas'), { position: { x: 500, y: 300 } })
  expect(pressBelow).toHaveBeenCalledOnce()
  // Closing is reported only after the exit animation, so the test has to wait for it.
  await vi.waitFor(() => expect(calls).toEqual(['dismiss', 'close']))
  // Opened at another point, it is open again.
  await screen.rerender(menu(60))
  await userEvent.click(screen.getByRole('button', { name: 'Upload files' }))
  // The second opening reports its dismissal before the upload runs, and the close comes last.
  await vi.waitFor(() => expect(calls).toEqual(['dismiss', 'close', 'dismiss', 'upload 7,8', 'close']))
})

test('the menu stays when nothing was created', async () => {
  const create = vi.fn((): unknown => false)
  const { calls, menu } = openContextMenu({ onCreateModule: create })
  const screen = await render(menu(30), { wrapper: I18nProvider })
  await userEvent.click(screen.getByRole('button', { name: 'Image' }))
  expect([create.mock.calls.length, calls]).toEqual([1, []])
  // Only a strict false keeps the menu; undefined counts as created and closes it.
  create.mockReturnValue(undefined)
  await userEvent.click(screen.getByRole('button', { name: 'Image' }))
  await vi.waitFor(() => expect(calls).toEqual(['dismiss', 'close']))
})
