import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { useDirectorStagePreviewSlot } from './use-director-stage-preview-slot'

function Card({ id, enabled }: { id: string; enabled: boolean }) {
  return useDirectorStagePreviewSlot(id, enabled) && id
}

const cards = (resting = '') => 'abcdef'.split('').map((id) => <Card key={id} id={id} enabled={id !== resting} />)

test('a freed preview goes to the card that has waited longest, and is not taken back', async () => {
  const { container, rerender } = await render(cards())
  await expect.poll(() => container.textContent).toBe('abcd')
  await rerender(cards('b'))
  await expect.poll(() => container.textContent).toBe('acde')
  await rerender(cards())
  expect(container.textContent).toBe('acde')
})
