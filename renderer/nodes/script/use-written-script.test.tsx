/*
 * Checks useWrittenScript in a rendered editor: edits in quick succession ask nothing, each edit
 * removes the mark of a written script, and the answer reaches the components after the pause.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSampleConnection, createSampleWindow } from '#schema/canvas/sample-canvas'
import { writtenScripts, writtenScriptSlot } from '../../workbench/features/script-generation-slots'
import { renderNodes } from '../test-nodes'
import { useWrittenScript } from './use-written-script'

/**
 * Rendered twice below, so that two users of the hook share one editor and one set of marks.
 */
const Price = () => <output>{useWrittenScript('script') ? 'Written' : '10 credits'}</output>

test('whether a storyboard is written is asked once its story rests, and whoever orders before has not seen so', async () => {
  // Only these two are faked, which holds back the typing pause while the rest of the clock runs
  // on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const story = createSampleWindow({ id: 'story', type: 'text-editor', data: { text: 'Rain' } })
  const script = createSampleWindow({ id: 'script', type: 'script' })
  const prices = (
    <>
      <Price />
      <Price />
    </>
  )
  const { editor, screen } = await renderNodes([story], { generationModeDefault: 'cloud' }, prices)
  const ask = vi.fn<(windowId: string) => Promise<boolean>>(async () => true)
  writtenScriptSlot.fill(() => ask)(editor)
  const marked = writtenScripts(editor)
  const { documentRef } = editor
  editor.saveDocument({ ...documentRef.current, windows: [story, script], connections: [createSampleConnection('story', 'script')] })
  // The mark is set by hand before each edit. Seeing it vanish shows that the hook's effect has
  // run for that text before the next one is written.
  for (const text of ['Rain a', 'Rain and', 'Rain and snow']) {
    marked.add('script')
    editor.updateWindowData('story', { text })
    await expect.poll(() => marked.has('script')).toBe(false)
  }
  expect(ask).not.toHaveBeenCalled()
  expect(screen.getByText('10 credits').elements()).toHaveLength(2)

  // Lets the pending pauses end. Both outputs must change, and the mark must be back.
  vi.runAllTimers()
  await expect.poll(() => screen.getByText('Written').elements()).toHaveLength(2)
  expect(marked.has('script')).toBe(true)
})
