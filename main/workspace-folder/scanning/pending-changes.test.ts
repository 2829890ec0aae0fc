/*
 * Tests how long edits are held back, with fake timers on the class alone, and what a quit leaves
 * unwritten, with a whole service and real files.
 */
import { readFileSync } from 'node:fs'
import { afterEach, expect, test, vi } from 'vitest'
import { listVisible, openTestFolder, startService, textNode } from '../test-folder'
import { PendingChanges } from './pending-changes'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('what takes long to write waits for a pause in its edits, but not for ever, and keeps nothing else waiting', () => {
  vi.useFakeTimers()
  const taken: string[][] = []
  const pending = new PendingChanges(() => taken.push([...pending.take({ onlyDue: true }).dirty.project]))
  const edit = (id: string) => pending.markDirty('project', id, { canWait: true })
  // A write of 1000 ms makes a pause of 5000, while `short` has no known document and waits only
  // for the scan delay of 400.
  pending.noteDocument('serial', 1_000_000, 1000)
  edit('serial')
  edit('short')
  vi.advanceTimersByTime(400)
  expect(taken).toEqual([['short']])
  // This edit comes at 400 and moves the due time from 5000 to 5400.
  edit('serial')
  vi.advanceTimersByTime(4900)
  expect(taken).toHaveLength(1)
  vi.advanceTimersByTime(100)
  expect(taken).toEqual([['short'], ['serial']])

  edit('serial')
  // Its files have changed already.
  pending.markDirty('project', 'serial')
  // It is due already, so another edit can't postpone it.
  edit('serial')
  vi.advanceTimersByTime(400)
  expect(taken).toHaveLength(3)
  // The edits come faster than the pause of 5 seconds, so the limit of 10 pauses forces one write
  // 50 seconds after the first.
  for (let second = 0; second < 60; second += 1) {
    edit('serial')
    vi.advanceTimersByTime(1000)
  }
  expect(taken).toHaveLength(4)

  // A fast drive isn't written to all the time, either.
  pending.noteDocument('serial', 60_000_000, 100)
  vi.advanceTimersByTime(60_000)
  taken.length = 0
  // 60,000,000 bytes at 2000 per ms make a pause of 30,000 ms, which outweighs the 500 from the
  // write time.
  edit('serial')
  vi.advanceTimersByTime(29_000)
  expect(taken).toEqual([])
  vi.advanceTimersByTime(1000)
  expect(taken).toEqual([['serial']])
})

test('a quit leaves a long write to the next start, for which the old file is nobody’s edit', async () => {
  const { store, service, projectId, path, save, nodes } = await openTestFolder()
  const written = () => readFileSync(path('canvas.json'), 'utf8')
  await save(textNode('Story', 'Rain'))
  vi.spyOn(PendingChanges.prototype, 'getWriteMs').mockReturnValue(60_000)
  service.saveCanvasDocument(projectId, { windows: [textNode('Story', 'Snow')], connections: [] })
  await service.stop()
  expect(written()).toContain('Rain')
  await startService(store)
  expect(written()).toContain('Snow')
  // The store still has the newer text, so the old file wasn't read back as an edit.
  expect(nodes()).toEqual([textNode('Story', 'Snow')])
  expect(listVisible(path())).toEqual(['Story.md'])
})
