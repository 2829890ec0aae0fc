import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { I18nProvider } from '../../foundation/texts/i18n'
import { EditableTextCell } from './editable-text-cell'

beforeEach(() => localStorage.clear())

async function openCell() {
  const onCommit = vi.fn()
  const cell = (value: string) => (
    <I18nProvider>
      <EditableTextCell label="Picture" field="shot picture" value={value} disabled={false} onCommit={onCommit} />
    </I18nProvider>
  )
  const screen = await render(cell('Rain'))
  await screen.getByRole('button').click()
  const editor = screen.getByRole('textbox', { name: 'Picture' })
  return { onCommit, editor, screen, writeElsewhere: (text: string) => screen.rerender(cell(text)) }
}

test('what is typed in a cell is committed when the window closes', async () => {
  const { onCommit } = await openCell()
  await userEvent.keyboard(' and wind')
  dispatchEvent(new Event('beforeunload', { cancelable: true }))
  expect(onCommit).toHaveBeenCalledExactlyOnceWith('Rain and wind', undefined)
})

test('a draft stays when its text is changed elsewhere, and the user chooses', async () => {
  const { onCommit, editor, screen, writeElsewhere } = await openCell()
  await userEvent.keyboard(' and wind')
  await writeElsewhere('Snow')
  await expect.element(editor).toHaveValue('Rain and wind')
  await screen.getByRole('button', { name: 'Use this text' }).click()
  await expect.element(screen.getByRole('button', { name: 'Snow' })).toBeVisible()
  expect(onCommit).not.toHaveBeenCalled()
})

test('a cell that was only looked at takes nothing back that was written elsewhere meanwhile', async () => {
  const { onCommit, writeElsewhere } = await openCell()
  await writeElsewhere('Snow')
  await userEvent.keyboard('{Tab}')
  expect(onCommit).not.toHaveBeenCalled()
})

test('what was typed is there again when the cell has gone without the user leaving it, until they decide', async () => {
  const { screen } = await openCell()
  await userEvent.keyboard(' and wind')
  await screen.unmount()
  // The program was killed, or another computer had deleted the shot and it came back.
  const onCommit = vi.fn()
  const again = await render(
    <I18nProvider>
      <EditableTextCell label="Picture" field="shot picture" value="Snow" disabled={false} onCommit={onCommit} />
      <EditableTextCell label="Sound" field="shot sound" value="Gulls" disabled={false} onCommit={onCommit} />
    </I18nProvider>,
  )
  await expect.element(again.getByRole('textbox', { name: 'Picture' })).toHaveValue('Rain and wind')
  await expect.element(again.getByRole('button', { name: 'Use this text' })).toBeVisible()
  await expect.element(again.getByRole('button', { name: 'Gulls' })).toBeVisible()
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  expect(onCommit).toHaveBeenCalledExactlyOnceWith('Rain and wind', undefined)
  expect(localStorage.getItem('tovan-studio-unsaved-texts:v1')).toBe('[]')
})

test('Tab commits a cell and opens the next one, and Shift+Tab the one before', async () => {
  const onCommit = vi.fn()
  const cell = (label: string) => (
    <td>
      <EditableTextCell label={label} field={label} value={label} disabled={false} onCommit={(text) => onCommit(label, text)} />
    </td>
  )
  const row = (first: string, second: string) => (
    <tr>
      {cell(first)}
      {cell(second)}
    </tr>
  )
  const screen = await render(
    <I18nProvider>
      <table>
        <tbody>
          {row('Picture', 'Sound')}
          {row('Light', 'Mood')}
        </tbody>
      </table>
    </I18nProvider>,
  )
  const editor = (name: string) => expect.element(screen.getByRole('textbox', { name }))
  await screen.getByRole('button', { name: 'Sound' }).click()
  await userEvent.keyboard(' of rain{Tab}')
  await editor('Light').toHaveFocus()
  expect(onCommit).toHaveBeenCalledExactlyOnceWith('Sound', 'Sound of rain')
  await userEvent.keyboard('{Shift>}{Tab}{Tab}{/Shift}')
  await editor('Picture').toHaveFocus()
})
