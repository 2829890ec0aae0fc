/*
 * Chooses where a project's canvas is kept and holds on to that adapter between renders. A local
 * store comes first whatever the mode; without one the mode decides between the two browser
 * adapters.
 */
import { useMemo } from 'react'
import type { CanvasMode } from '#schema/canvas/canvas-document'
import type { CanvasPresence } from '#schema/canvas/canvas-snapshot'
import type { LocalProject } from '#schema/records/project'
import { localStore } from '../library/local-store'
import { createCollaborationCanvasAdapter, createSoloCanvasAdapter } from './browser-canvas-adapter'
import type { CanvasAdapter } from './canvas-adapter'
import { createSqliteCanvasAdapter } from './store-canvas-adapter'

interface Options {
  project: Pick<LocalProject, 'id' | 'documentStorageKey'>
  mode: CanvasMode
  currentUser: CanvasPresence
}

/** The adapter of the project's canvas: that of the store, or of the browser where the page runs on its own. */
export function useCanvasAdapter({ project, mode, currentUser }: Options): CanvasAdapter {
  const { id: projectId, documentStorageKey: storageKey } = project
  // Taken apart so that the memo compares plain values. An equal user in a new object would
  // otherwise create another adapter, and the one before holds the state of unsaved edits.
  const { id, name, color } = currentUser
  return useMemo(() => {
    const options = { projectId, mode, storageKey, currentUser: { id, name, color } }
    if (localStore()) return createSqliteCanvasAdapter(options)
    return mode === 'solo' ? createSoloCanvasAdapter(options) : createCollaborationCanvasAdapter(options)
  }, [projectId, storageKey, mode, id, name, color])
}
