import { expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useCompositionClock } from './composition-clock'

test('playing stops where it is while the window is hidden', async () => {
  const { result } = await renderHook(() => useCompositionClock(60))
  const { store, play } = result.current
  play()
  await expect.poll(() => store.getState().currentTimeSec).toBeGreaterThan(0)
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  document.dispatchEvent(new Event('visibilitychange'))
  expect(store.getState()).toMatchObject({ isPlaying: false, currentTimeSec: expect.toSatisfy((time: number) => time > 0) })
})
