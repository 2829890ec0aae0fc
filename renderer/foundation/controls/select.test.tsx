import { expect, test } from 'vitest'
import { Popover, PopoverContent, PopoverTrigger } from '../overlays'
import { renderSurfaces } from '../overlays/test-surfaces'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '.'

function Choice({ label }: { label: string }) {
  return (
    <Select defaultValue="a">
      <SelectTrigger aria-label={label} className="w-40">
        <SelectValue />
      </SelectTrigger>
      <SelectContent>
        <SelectItem value="a">{label} A</SelectItem>
        <SelectItem value="b">{label} B</SelectItem>
      </SelectContent>
    </Select>
  )
}

test('opening a select closes another one, which leaves the focus where it went', async () => {
  const screen = await renderSurfaces(
    <>
      <Choice label="Voice" />
      <Choice label="Style" />
    </>,
  )
  await screen.getByLabelText('Voice').click()
  await expect.element(screen.getByRole('option', { name: 'Voice A' })).toBeVisible()
  await screen.getByLabelText('Style').click()
  await expect.element(screen.getByRole('option', { name: 'Style A' })).toHaveFocus()
  await expect.element(screen.getByRole('option', { name: 'Voice A' })).not.toBeInTheDocument()
  await screen.getByRole('option', { name: 'Style B' }).click()
  await expect.element(screen.getByLabelText('Style')).toHaveTextContent('Style B')
  await expect.element(screen.getByLabelText('Style')).toHaveFocus()
})

test('a select inside a panel of the same group leaves the panel open, one beside it closes it', async () => {
  const screen = await renderSurfaces(
    <>
      <Choice label="Beside" />
      <Popover switchGroup="select">
        <PopoverTrigger>Panel</PopoverTrigger>
        <PopoverContent aria-label="Panel">
          <p>Note</p>
          <Choice label="Inside" />
        </PopoverContent>
      </Popover>
    </>,
  )
  const panel = screen.getByRole('dialog', { name: 'Panel', includeHidden: true })
  await screen.getByRole('button', { name: 'Panel' }).click()
  await screen.getByLabelText('Inside').click()
  await expect.element(screen.getByRole('option', { name: 'Inside A' })).toBeVisible()
  await screen.getByText('Note').click()
  await expect.element(screen.getByRole('option', { name: 'Inside A' })).not.toBeInTheDocument()
  await expect.element(panel).toHaveAttribute('data-state', 'open')
  await screen.getByLabelText('Beside').click()
  await expect.element(screen.getByRole('option', { name: 'Beside A' })).toHaveFocus()
  await expect.element(panel).not.toBeInTheDocument()
})
