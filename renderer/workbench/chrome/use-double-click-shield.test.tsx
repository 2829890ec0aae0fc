/*
 * Rebuilds in a browser the case the shield is for: pressing a node opens a bar with a Delete
 * button right under the pointer. One test follows a double click, then a pointer that leaves and
 * comes back.
 */
import { useRef, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useDoubleClickShield } from './use-double-click-shield'

/**
 * Shared by the node and the bar, so that the bar covers the node exactly.
 */
const place = { position: 'absolute', left: 100, top: 100, width: 200, height: 100 } as const

/**
 * The button asks for pointer events itself, so the shield has to hold against that as well.
 */
function Bar({ onDelete }: { onDelete: () => void }) {
  const ref = useRef<HTMLDivElement>(null)
  useDoubleClickShield(ref)
  return (
    <div ref={ref} style={place}>
      <button type="button" style={{ width: 200, height: 100, pointerEvents: 'auto' }} onClick={onDelete}>
        Delete
      </button>
    </div>
  )
}

function Canvas({ onOpen, onDelete }: { onOpen: () => void; onDelete: () => void }) {
  const [isSelected, setSelected] = useState(false)
  return (
    <>
      <div data-testid="node" style={place} onPointerDown={() => setSelected(true)} onDoubleClick={onOpen} />
      {isSelected && <Bar onDelete={onDelete} />}
    </>
  )
}

test('a double click reaches the node, not the button that opens over it, which works at once when the pointer comes to it', async () => {
  const [open, remove] = [vi.fn(), vi.fn()]
  await render(<Canvas onOpen={open} onDelete={remove} />)
  // The first press mounts the bar; the second must still land on the node to count as a double
  // click there.
  await userEvent.dblClick(page.getByTestId('node'))
  expect([open.mock.calls.length, remove.mock.calls.length]).toEqual([1, 0])
  // Goes well beyond the 5 pixels allowed around the press, which ends the shield before its 500
  // ms are over.
  await userEvent.hover(document.body, { position: { x: 5, y: 5 } })
  expect(document.querySelector('[data-shielded]')).toBeNull()
  await userEvent.click(page.getByRole('button', { name: 'Delete' }))
  expect(remove).toHaveBeenCalledOnce()
})
