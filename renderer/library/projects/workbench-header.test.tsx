/*
 * Checks two separate things in a rendered page and in plain calls: the inset that the header
 * writes on its parent element while it appears, grows and goes, and the decision whether the
 * image of a script asset is to be recovered.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { shouldRecoverScriptAssetImage } from './should-recover-script-asset-image'
import { WorkbenchHeader } from './workbench-header'

test('views around the header know how much room it takes, for as long as it is there', async () => {
  const view = (height: number | null) => (
    <div data-testid="workbench" style={{ position: 'relative' }}>
      {height !== null && <WorkbenchHeader title={<p style={{ height }}>Rain</p>} viewSwitcher="Canvas" actions="Share" />}
    </div>
  )
  const screen = await render(view(40))
  const inset = () => (screen.getByTestId('workbench').element() as HTMLElement).style.getPropertyValue('--workbench-header-inset')
  // The title gives 40 of the 72 pixels and the space below the bar 16. The other 16 come from the
  // bar's position and its own box.
  expect(inset()).toBe('72px')
  await screen.rerender(view(80))
  // Polled, since the ResizeObserver reports the new height some time after the rerender. The same
  // 32 pixels are added: 80 + 32 = 112.
  await expect.poll(inset).toBe('112px')
  await screen.rerender(view(null))
  // Read at once, since React runs the cleanup of a layout effect in the commit that removes the
  // header.
  expect(inset()).toBe('')
})

const running = { status: 'generating', generationMode: 'cloud', generationTaskId: 'task' }
const images: { name: string; image: object; canonical?: string; recovers: boolean }[] = [
  { name: 'one that the world has', image: { ...running, imageBlobHash: 'made' }, canonical: 'kept', recovers: false },
  { name: 'one that never reached the world', image: { status: 'complete', imageBlobHash: 'made' }, recovers: true },
  { name: 'one that the cloud is making', image: running, recovers: true },
  { name: 'one that the cloud could not make', image: { ...running, status: 'failed' }, recovers: false },
  { name: 'one without a task', image: { ...running, generationTaskId: ' ' }, recovers: false },
  { name: "one made with the user's own key", image: { ...running, generationMode: 'local_byok' }, recovers: false },
]
test.each(images)('recovering the image of a script asset: $name', ({ image, canonical, recovers }) => {
  expect(shouldRecoverScriptAssetImage({ ...image }, canonical)).toBe(recovers)
})
