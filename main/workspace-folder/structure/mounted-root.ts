import { readdir } from 'node:fs/promises'
import type { LocalStore } from '../../store'
import { readWorkspaceMarker } from '../formats'
import { acceptEquivalentFolder } from '../scanning/conflict-review'
import { readStoredBaseline } from '../scanning/stored-baseline'
import { asMountError } from './root-validation'

/** Fails with a mount error unless the folder is there and is the same one. A lost marker is written again when all else is as it was. */
export function assertMountedRoot(store: LocalStore, rootPath: string, workspaceId: string): Promise<void> {
  return asMountError(async () => {
    await readdir(rootPath)
    const marker = await readWorkspaceMarker(rootPath)
    if (marker && marker.workspaceId !== workspaceId) throw new Error('ROOT_MARKER_CHANGED')
    if (marker) return
    const baseline = readStoredBaseline(store, rootPath)
    if (baseline?.workspaceId !== workspaceId || !(await acceptEquivalentFolder(store, baseline))) throw new Error('ROOT_MARKER_MISSING')
  })
}
