import { expect, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { NumberField } from './number-field'

/** The input methods of the system, as far as the browser knows them. */
const browser = cdp() as unknown as { send: (method: string, params: object) => Promise<unknown> }

test.each([
  { composed: ['2。5'], expected: 2.5 },
  { composed: ['２', '．', '５'], expected: 2.5 },
  { composed: ['2', '。', '5'], expected: 2.5 },
  // Not 25, whoever means what by it.
  { composed: ['2,5'], expected: undefined },
])('an input method that writes $composed makes $expected', async ({ composed, expected }) => {
  const onChange = vi.fn()
  const screen = await render(<NumberField label="Out point" value={8} min={0} max={10} step={0.1} onChange={onChange} />)
  await screen.getByRole('spinbutton').tripleClick()
  for (const text of composed) {
    await browser.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    await browser.send('Input.insertText', { text })
  }
  expect(onChange).not.toHaveBeenCalled()
  await userEvent.keyboard('{Enter}')
  expect(onChange.mock.calls).toEqual(expected === undefined ? [] : [[expected]])
  await userEvent.keyboard('{ArrowUp}{ArrowDown}')
  expect(onChange.mock.calls.slice(-2)).toEqual([[8.1], [7.9]])
  await userEvent.click(screen.container.querySelector('.number-arrows > button:last-child')!)
  expect(onChange).toHaveBeenLastCalledWith(7.9)
  await expect.element(screen.getByRole('spinbutton')).toHaveFocus()
})

test('a number that is being typed counts when the window closes over its field', async () => {
  const onChange = vi.fn()
  const screen = await render(<NumberField label="Out point" value={8} min={0} max={10} onChange={onChange} />)
  await screen.getByRole('spinbutton').tripleClick()
  await userEvent.keyboard('5')
  dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(onChange).toHaveBeenCalledExactlyOnceWith(5)
})
