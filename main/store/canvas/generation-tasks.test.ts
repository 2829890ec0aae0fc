import { expect, test } from 'vitest'
import { type GenerationOperation, withGenerationOperation } from './generation-operation'
import type { LocalStore } from '../local-store'
import { openTestStore, recordChanges } from '../test-store'

const operation = (changes: Partial<GenerationOperation> = {}) => ({ id: 'operation', inputHash: 'a', ordinal: 0, ...changes })

function createTwo(store: LocalStore, of: GenerationOperation, prefix: string) {
  return withGenerationOperation(of, () =>
    [1, 2].map((number) => store.tasks.createGenerationTask(`${prefix}_${number}`, 'image', { prompt: 'Rain' }).id),
  )
}

test('an operation that is repeated finds its tasks instead of paying for new ones', () => {
  const store = openTestStore({ userId: 'mei' })
  expect(createTwo(store, operation(), 'first')).toEqual(['first_1', 'first_2'])
  const changes = recordChanges(store)
  expect(createTwo(store, operation(), 'again')).toEqual(['first_1', 'first_2'])
  expect(changes).toEqual([])
  expect(store.tasks.getGenerationOperationTasks('operation', 'a').map(({ id }) => id)).toEqual(['first_1', 'first_2'])
  expect(store.tasks.listGenerationTasks()).toHaveLength(2)

  expect(() => createTwo(store, operation({ inputHash: 'b' }), 'changed')).toThrow('AGENT_OPERATION_CONFLICT')
  expect(() => store.tasks.getGenerationOperationTasks('operation', 'b')).toThrow('AGENT_OPERATION_CONFLICT')
  store.db.exec(`DELETE FROM local_generation_tasks WHERE id = 'first_1'`)
  expect(() => createTwo(store, operation(), 'gone')).toThrow('AGENT_OPERATION_UNAVAILABLE')

  store.setAccessContext('lan')
  expect(createTwo(store, operation(), 'of_lan')).toEqual(['of_lan_1', 'of_lan_2'])
})

test('a task that can not be created leaves its place in the operation free', () => {
  const store = openTestStore()
  const create = (generationMode: string) =>
    withGenerationOperation(operation(), () => store.tasks.createGenerationTask('task', 'video', { generationMode }))
  expect(() => create('cloud')).toThrow('Authentication is required for cloud generation.')
  expect(store.tasks.getGenerationOperationTasks('operation')).toEqual([])
  expect(create('byok')).toMatchObject({ id: 'task', status: 'queued', billingOwnerId: null })
})

test('a result that arrives after the account has changed still reaches its task', () => {
  const store = openTestStore({ userId: 'mei' })
  const task = store.tasks.createGenerationTask('task', 'video', { generationMode: 'cloud' })
  expect(task).toMatchObject({ actorId: 'mei', billingOwnerId: 'mei' })
  store.setAccessContext('lan')
  const changes = recordChanges(store)
  expect(() => store.tasks.failGenerationTask('task', 'Broken')).toThrow('Generation task task was not found.')
  expect(() => store.tasks.settleGenerationTaskForExecution('task', { ...task, actorId: 'lan' }, { result: {} })).toThrow('receipt')
  expect(store.tasks.settleGenerationTaskForExecution('task', task, { result: { blobHash: 'x' } })).toBe('completed')
  expect(changes).toEqual([{ scope: 'generation_tasks', entityId: 'task' }])
  store.setAccessContext('mei')
  expect(store.tasks.getGenerationTask('task')).toMatchObject({ status: 'completed', result: { blobHash: 'x' } })
})
