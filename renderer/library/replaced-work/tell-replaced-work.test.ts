/*
 * Checks that replaced work gathers in one notice: each call shows the toast again under the same
 * id with a longer list, and its action brings back what has gathered. The toasts are mocked, so
 * the test reads their messages and presses the action by calling its `onClick`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { MessageKey } from '../../foundation/texts/messages'
import { appToast, type ToastOptions } from '../../foundation/toasts'
import { type ReplacedWork, tellReplacedWork } from './tell-replaced-work'
import { replacedWorkTexts } from './replaced-work-texts'

afterEach(() => void vi.restoreAllMocks())

const TEXTS: Partial<Record<MessageKey, string>> = {
  'replacedWork.by.device': replacedWorkTexts.by.device.en,
  'replacedWork.name': replacedWorkTexts.name.en,
  'replacedWork.more': replacedWorkTexts.more.en,
  'replacedWork.names': replacedWorkTexts.names.en,
}

test('what one synchronisation replaces is one notice, which brings all back that still can and is forgotten then', async () => {
  const shown: [string, ToastOptions][] = []
  vi.spyOn(appToast, 'info').mockImplementation((message, options) => shown.push([message, options!]))
  const fail = vi.spyOn(appToast, 'error').mockReturnValue('')
  const returned: string[] = []
  const bringBack = (names: string[]) => {
    // One piece that fails must not keep those after it from coming back.
    if (names.includes('Quay')) throw new Error('The scene was deleted.')
    returned.push(...names)
  }
  const tell = (...names: string[]) => {
    const work: ReplacedWork = { by: 'device', names, bringBack: () => bringBack(names) }
    tellReplacedWork((key) => TEXTS[key] ?? key, work)
  }
  tell('Lin')
  for (const name of ['Lin', 'Quay', 'Image 1', 'Image 2', 'Image 3']) tell(name)
  // Six pieces have five different names, as "Lin" came twice. Three are spelled out, and 5 - 3 =
  // 2 are counted.
  expect(shown.at(-1)?.[0]).toBe('Changed on another computer: “Lin”, “Quay”, “Image 1” and 2 more')
  expect(new Set(shown.map(([, { id }]) => id)).size).toBe(1)

  const { onClick } = shown.at(-1)![1].action as unknown as { onClick: () => void }
  onClick()
  // "Lin" is here twice: the message joins equal names, but each piece is brought back by its own
  // call.
  await vi.waitFor(() => expect(returned).toEqual(['Lin', 'Lin', 'Image 1', 'Image 2', 'Image 3']))
  expect(fail).toHaveBeenCalledOnce()
  tell('Fog')
  expect(shown.at(-1)?.[0]).toBe('Changed on another computer: “Fog”')
})
