import { expect, onTestFinished, test, vi } from 'vitest'
import { passSignals } from './launch.mjs'

test.each([
  ['linux', ['SIGINT', 'SIGHUP']],
  ['win32', []],
] as const)('a studio on %s that is told to end gets the time to save', (platform, passed) => {
  const kill = vi.fn()
  const listeners = vi.spyOn(process, 'on').mockReturnValue(process)
  passSignals({ kill })
  const calls = [...listeners.mock.calls]
  listeners.mockRestore()
  const real = Object.getOwnPropertyDescriptor(process, 'platform')!
  onTestFinished(() => void Object.defineProperty(process, 'platform', real))
  Object.defineProperty(process, 'platform', { ...real, value: platform })
  for (const [signal, listener] of calls) if (signal !== 'SIGTERM') listener()
  expect(kill.mock.calls.flat()).toEqual(passed)
})
