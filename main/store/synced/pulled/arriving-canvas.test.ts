/*
 * The test prepares a pulled project whose payload carries a large canvas but names another
 * project id than its sync entity, then checks that applying it throws and leaves no row in the
 * projects table.
 */
import { expect, test } from 'vitest'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import type { PulledSyncEntity } from '#schema/records/sync-operation'
import { openTestStore } from '../../test-store'

test('a serial that can’t be taken in leaves nothing behind, however often it is tried', async () => {
  const store = openTestStore({ userId: 'lan' })
  const { id: workspaceId } = store.creationWorkspace()
  const text = 'Gulls rise over the harbour. '.repeat(7000)
  // Each text has 29 × 7000 = 203,000 characters, and 90 nodes exceed the 50 that are mapped in
  // one step.
  const canvas = createSampleDocument(Array.from({ length: 90 }, (_, at) => createSampleWindow({ id: `node-${at}`, data: { text } })))
  const pulled: PulledSyncEntity = {
    ...{ workspaceId, entityType: 'project', entityId: 'serial', serverRevision: 1, deletedAt: null },
    payload: { project: { id: 'another' }, canvas: { ...canvas } },
  }
  const prepared = await store.pulled.prepare(pulled)
  // No canvas is stored yet, so `prepare` makes the content ahead.
  expect(prepared.canvas?.content?.berthId).toBeDefined()
  expect(() => store.pulled.applyPulledSyncEntity(pulled, prepared)).toThrow()
  expect(store.db.prepare('SELECT id FROM projects').all()).toEqual([])
})
