import { expect, test } from 'vitest'
import { LocalStore } from '../../store'
import { openTestStore } from '../../store/test-store'
import { countActiveGenerations } from './active-generations'

test('generations of every account count, but not results that another account has yet to fetch', () => {
  const before = openTestStore({ userId: 'anna' })
  before.tasks.createGenerationTask('cut-off', 'video', { generationMode: 'cloud' })
  before.tasks.markGenerationTaskRunning('cut-off')
  before.tasks.setGenerationTaskProviderTaskId('cut-off', 'gentask_1')

  // The program was started again and finds the cloud's task.
  const store = new LocalStore({ userDataFolder: before.userDataFolder, schemaMode: 'require-current' })
  try {
    store.setAccessContext('anna')
    expect(countActiveGenerations(store)).toBe(1)
    store.tasks.createGenerationTask('annas', 'image', {})
    store.tasks.markGenerationTaskRunning('annas')
    store.setAccessContext('ben')
    expect(countActiveGenerations(store)).toBe(1)
    store.tasks.createGenerationTask('bens', 'image', {})
    expect(countActiveGenerations(store)).toBe(2)
    store.tasks.failGenerationTask('bens', 'broken')
    expect(countActiveGenerations(store)).toBe(1)
  } finally {
    store.close()
  }
})
