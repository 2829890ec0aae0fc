import { expect, test, vi } from 'vitest'
import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import type { LocalWorkspaceService } from '../../workspace-folder'
import { openTestRequests } from './test-requests'

const state = { status: 'ready', rootPath: '/work' } as LocalWorkspaceState

function openFolder() {
  const heard: { state?: (state: LocalWorkspaceState) => void; writeRequired?: () => void } = {}
  const hasActiveFolder = vi.fn(() => true)
  const folder = {
    hasActiveFolder,
    getState: () => state,
    subscribe: (listener: (state: LocalWorkspaceState) => void) => (heard.state = listener),
    onWriteRequired: (listener: () => void) => (heard.writeRequired = listener),
    selectRoot: async (rootPath: string) => ({ ...state, rootPath }),
    toPublicError: (_error: unknown, operation: string) => new Error(`[WORKSPACE_${operation.toUpperCase()}_FAILED]`),
    renameProject: async () => ({ name: 'renamed with its folder' }),
  }
  return { hasActiveFolder, heard, ...openTestRequests({ workspaceFolder: folder as unknown as LocalWorkspaceService }) }
}

test('an active folder is renamed with its project, and one that is not active stays out of it', async () => {
  const { localStore, hasActiveFolder } = openFolder()
  const { id } = await localStore.createProject('Dawn')
  expect(await localStore.renameProject(id, 'Dusk')).toMatchObject({ name: 'renamed with its folder' })
  hasActiveFolder.mockReturnValue(false)
  expect(await localStore.renameProject(id, 'Dusk')).toMatchObject({ id, name: 'Dusk' })
})

test('windows hear of the folder and of refused changes', () => {
  const { heard, broadcast } = openFolder()
  heard.state?.(state)
  heard.writeRequired?.()
  expect(broadcast.mock.calls).toEqual([
    ['localStore.onLocalWorkspaceFolderDidChange', state],
    ['localStore.onWorkspaceWriteRequired', undefined],
  ])
})

test('a folder is chosen for the account that asked for it', async () => {
  const { localStore, dialogs, store } = openFolder()
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  dialogs.answers.push([], ['/new'])
  expect(await localStore.chooseLocalWorkspaceFolder()).toBeNull()
  expect(await localStore.chooseLocalWorkspaceFolder()).toMatchObject({ rootPath: '/new' })

  vi.spyOn(dialogs, 'showOpenDialog').mockImplementation(async () => {
    store.setAccessContext('lan')
    return ['/new']
  })
  await expect(localStore.chooseLocalWorkspaceFolder()).rejects.toThrow('[WORKSPACE_SELECT_FAILED]')
  await expect(localStore.resolveLocalWorkspaceConflict('both' as never)).rejects.toThrow('[WORKSPACE_RECOVER_FAILED]')
  expect(log.mock.calls.map(([, operation, code, error]) => [operation, code, String(error)])).toEqual([
    ['select', 'WORKSPACE_SELECT_FAILED', 'Error: Account changed while choosing Workspace.'],
    ['recover', 'WORKSPACE_RECOVER_FAILED', 'Error: Local Workspace conflict resolution is invalid.'],
  ])
  log.mockRestore()
})
