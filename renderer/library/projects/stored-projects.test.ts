/*
 * Checks how projects are loaded, taken over from the browser and named, and how canvas updates
 * survive other writers. The stores are small fakes that keep their state in closures, so each
 * call of a provider starts afresh. What lies in `localStorage` is shared, and is cleared after
 * each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { JsonRecord } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import { provideLocalStore } from '../test-bridge'
import { updateStoredProjectCanvasDocumentById } from './stored-canvas-documents'
import { createStoredProject, loadProjectState, renameStoredProject } from './stored-projects'

// Otherwise the ferry kept by one test would turn up in the list of the next.
afterEach(() => localStorage.clear())

/**
 * Fixed times let whole projects be compared with `toEqual`.
 */
const project = (id: string, name = id): LocalProject => {
  const times = { createdAt: '2024-05-01T00:00:00.000Z', updatedAt: '2024-05-01T00:00:00.000Z' }
  return { id, name, workspaceId: 'workspace_local_shared', documentStorageKey: id, activeWorldId: null, ...times }
}

/** What earlier versions have left. */
const keepInBrowser = (...projects: LocalProject[]) => {
  // The keys must be the ones that the browser's project list reads. The first project counts as
  // the active one.
  localStorage.setItem('tovan-tv-projects:v1', JSON.stringify(projects))
  localStorage.setItem('tovan-tv-active-project:v1', projects[0]?.id ?? '')
}

function provideStore(projects: LocalProject[]) {
  const importLegacyProjects = vi.fn(async (arriving: unknown[], _activeProjectId?: string | null) => {
    // Imported projects join the same array, so a later `listProjects` shows them.
    projects.push(...(arriving as LocalProject[]))
    return projects
  })
  // No project has the id 'deleted', so loading must turn it into null.
  const ids = { getActiveProjectId: async () => 'deleted', getStarterProjectId: async () => projects[0]?.id ?? null }
  provideLocalStore({ listProjects: async () => [...projects], importLegacyProjects, ...ids })
  return importLegacyProjects
}

test('the store takes over the projects of the browser that it lacks, once', async () => {
  keepInBrowser(project('ferry'), project('harbour'))
  // 'harbour' is known by its id and skipped. 'ferry' is missing, but its name clashes with
  // 'Ferry' despite the capital, so it arrives as 'ferry-1'.
  const importLegacyProjects = provideStore([project('harbour'), project('new', 'Ferry')])
  const { projects, activeProjectId, starterProjectId } = await loadProjectState()
  expect(projects.map(({ name }) => name)).toEqual(['harbour', 'Ferry', 'ferry-1'])
  expect([activeProjectId, starterProjectId]).toEqual([null, 'harbour'])
  // The browser's list is cleared by now, so the import isn't called again.
  await loadProjectState()
  expect(importLegacyProjects.mock.calls).toEqual([[[project('ferry', 'ferry-1')], null]])
})

test('projects of the browser stay there until the store has them', async () => {
  keepInBrowser(project('ferry'))
  const importLegacyProjects = provideStore([])
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Only the first import fails; the second load finds the project still in the browser and
  // retries.
  importLegacyProjects.mockRejectedValueOnce(new Error('WORKSPACE_WRITE_REQUIRED'))
  expect(await loadProjectState()).toEqual({ projects: [], activeProjectId: null, starterProjectId: null })
  expect((await loadProjectState()).projects).toEqual([project('ferry')])
  expect(importLegacyProjects).toHaveBeenLastCalledWith([project('ferry')], 'ferry')
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
})

test('a plain browser keeps the names of its projects apart', async () => {
  const ferry = await createStoredProject(' Night  ferry ')
  // Case and extra spaces don't make a name different, yet a project may respell its own.
  await expect(createStoredProject('NIGHT FERRY')).rejects.toThrow('DUPLICATE_NAME')
  expect(await renameStoredProject(ferry, 'Night Ferry')).toMatchObject({ id: ferry.id, name: 'Night Ferry' })
  await expect(renameStoredProject({ id: 'gone' }, 'Other')).rejects.toThrow('Project gone was not found.')
  expect(await loadProjectState()).toMatchObject({ projects: [{ name: 'Night Ferry' }], activeProjectId: null })
})

/** A canvas that somebody else changes before each of the first saves. */
function provideBusyCanvas(otherWrites: number) {
  let stored = { document: { edits: [] as unknown[] } as JsonRecord, revision: 1 }
  const write = (document: JsonRecord) => (stored = { document, revision: stored.revision + 1 })
  const saves: number[] = []
  provideLocalStore({
    getCanvasDocumentSnapshot: async () => stored,
    saveCanvasDocumentIfRevision: async (_projectId, document, expectedRevision) => {
      // `push` answers the number of this save: with 2 other writes, saves 1 and 2 find a newer
      // revision and the third goes through.
      if (saves.push(expectedRevision) <= otherWrites) write({ edits: [...(stored.document.edits as unknown[]), 'theirs'] })
      const saved = expectedRevision === stored.revision
      if (saved) write(document)
      return { saved, snapshot: stored }
    },
    mergeCanvasDocument: async (_projectId, document, base) => {
      // What lies beyond the length of the base is the caller's own addition: a base of 3 edits
      // and a document of 4 give one.
      const added = (document.edits as unknown[]).slice((base!.edits as unknown[]).length)
      return write({ edits: [...(stored.document.edits as unknown[]), ...added] })
    },
  })
  return saves
}

const addEdit = (document: JsonRecord) => ({ edits: [...(document.edits as unknown[]), 'ours'] })

test('an update of a canvas loses nothing that others write meanwhile', async () => {
  provideBusyCanvas(2)
  expect(await updateStoredProjectCanvasDocumentById('p', addEdit)).toEqual({ edits: ['theirs', 'theirs', 'ours'] })
  // With null nothing is written, and the stored document is answered.
  expect(await updateStoredProjectCanvasDocumentById('p', () => null)).toEqual({ edits: ['theirs', 'theirs', 'ours'] })
})

test('an update also reaches a canvas that never rests', async () => {
  provideBusyCanvas(Infinity)
  // Three saves fail, each after one more 'theirs'; the fourth round merges instead.
  expect(await updateStoredProjectCanvasDocumentById('p', addEdit)).toEqual({ edits: ['theirs', 'theirs', 'theirs', 'ours'] })
})
