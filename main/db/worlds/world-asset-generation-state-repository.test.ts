/*
 * Checks which report wins when several arrive for one asset, using a fake clock so that update
 * times and list order are exact.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestDatabase } from '../test-database'
import { WorldAssetGenerationStateRepository } from './world-asset-generation-state-repository'

beforeEach(() => {
  // Only `Date` is faked, which is enough to fix the stored times.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-01T00:00:00Z') })
})
afterEach(() => {
  vi.useRealTimers()
})

test('a finished generation stays finished when its late progress arrives from another project', () => {
  const states = new WorldAssetGenerationStateRepository(openTestDatabase())
  // Each report comes one second after the last, so no two states share an update time.
  const report = (entityId: string, sourceProjectId: string, status: string) => {
    vi.advanceTimersByTime(1000)
    const state = { generationRunId: 'run_1', status }
    return states.upsert({ worldId: 'world_1', entityType: 'prop', entityId, sourceProjectId, sourceWindowId: null, state })
  }
  report('rope', 'project_1', 'generating')
  const finished = report('rope', 'project_1', 'complete')
  const lamp = report('lamp', 'project_1', 'queued')
  // Sent at second 4 but older in run order, so the state of second 2 stays and the lamp of second
  // 3 is listed first.
  expect(report('rope', 'project_2', 'generating')).toEqual(finished)
  expect(states.list('world_1')).toEqual([lamp, finished])

  // An equal state isn't older: it is written again at second 5, takes over the new project and
  // moves to the front.
  const repeated = report('rope', 'project_2', 'complete')
  expect(repeated).toEqual({ ...finished, sourceProjectId: 'project_2', updatedAt: '2026-01-01T00:00:05.000Z' })
  expect(states.list('world_1')).toEqual([repeated, lamp])
  states.delete('world_1', 'prop', 'rope')
  expect(states.get('world_1', 'prop', 'rope')).toBeNull()
})
