import { onTestFinished } from 'vitest'
import type { TovanApi } from '#bridge/contract'
import type { LocalStore } from './local-store'

/** For tests: the page runs in the desktop program until the test ends. Only the given methods are there. */
export function provideLocalStore(localStore: Partial<LocalStore>, files: Partial<TovanApi['files']> = {}): void {
  Object.defineProperty(window, 'tovan', {
    value: { localStore, files, system: {}, updates: { onPrepareInstall: () => () => {} } },
    configurable: true,
  })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
}
