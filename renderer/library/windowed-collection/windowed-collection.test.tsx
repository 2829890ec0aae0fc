/*
 * Runs the hook and its body and row components together in a real browser, since scrolling, focus
 * and measured boxes are what is tested. A small list of 3000 buttons scrolls below a header, and
 * the test moves it and looks at which buttons exist.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { useWindowedCollection } from './use-windowed-collection'
import { WindowedCollectionBody, WindowedCollectionRow } from './windowed-collection'

/**
 * Kept outside the component, as a new array or function on each render would mean a new layout
 * each time.
 */
const GROUPS = [{ id: 'all', items: Array.from({ length: 3000 }, (_, index) => `Item ${index}`) }]
const getId = (id: string) => id

function Collection() {
  // State instead of a ref, so that the hook runs again once the element exists and can be
  // measured.
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const [fifth, setFifth] = useState('')
  const { visibleRows, columns, itemWidth, gap, height, getItemRects } = useWindowedCollection(GROUPS, scroller, getId, {
    headingHeight: 0,
  })
  // The padding and the header move the rows away from the corner of the content, which the
  // rectangles have to take into account.
  return (
    <div ref={setScroller} data-testid="scroller" title={fifth} style={{ width: 600, height: 400, overflow: 'auto', padding: '0 20px' }}>
      <header style={{ height: 100 }} onClick={() => setFifth(JSON.stringify(getItemRects()[4]))}>
        Header
      </header>
      <WindowedCollectionBody height={height}>
        {visibleRows.map(({ key, top, height, items }) => (
          <WindowedCollectionRow key={key} top={top} height={height} columns={columns} itemWidth={itemWidth} gap={gap}>
            {items.map((item) => (
              <button key={item} type="button">
                {item}
              </button>
            ))}
          </WindowedCollectionRow>
        ))}
      </WindowedCollectionBody>
    </div>
  )
}

test('scrolling draws a few rows, and the focused one stays', async () => {
  const screen = await render(<Collection />)
  const scroller = screen.getByTestId('scroller').element()
  const first = screen.getByRole('button', { name: 'Item 0', exact: true })
  await expect.element(first).toBeVisible()
  expect(scroller.querySelectorAll('button').length).toBeLessThan(20)

  // The rectangle that a marquee needs counts from the top of what scrolls, whatever is scrolled.
  scroller.scrollTop = 50
  await screen.getByText('Header').click()
  // Item 4 starts the third row of two: 2 * 176 + 100 for the header is 452, and 20 is the
  // padding. The 50 scrolled pixels don't show in it.
  await expect.element(screen.getByTestId('scroller')).toHaveAttribute('title', expect.stringContaining('"left":20,"top":452'))

  ;(first.element() as HTMLElement).focus()
  // Brings row 500, which starts with item 1000, to the top. The focus is set before, so that the
  // measurement after scrolling finds it and keeps the first row.
  scroller.scrollTop = 100 + 500 * 176
  await expect.element(screen.getByRole('button', { name: 'Item 1000', exact: true })).toBeVisible()
  await expect.element(first).toHaveFocus()
  expect(scroller.querySelectorAll('button').length).toBeLessThan(20)
})
