import { expect, test } from 'vitest'
import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import { type FolderStore, WorkspaceFolderSession } from './workspace-folder-session'

const folder = (state: Partial<LocalWorkspaceState>) =>
  ({ status: 'ready', rootPath: '/films', workspaceId: 'f', initializing: false, writable: true, ...state }) as LocalWorkspaceState

async function follow(first: Promise<LocalWorkspaceState>, answers: Partial<FolderStore> = {}) {
  let push: (state: LocalWorkspaceState) => void = () => {}
  const session = new WorkspaceFolderSession({
    getLocalWorkspaceFolder: () => first,
    onLocalWorkspaceFolderDidChange: (listener: typeof push) => {
      push = listener
      return () => {}
    },
    ...answers,
  } as FolderStore)
  session.start()
  await first.catch(() => {})
  return { session, push: (state: LocalWorkspaceState) => push(state) }
}

const refusals: { name: string; state: Partial<LocalWorkspaceState>; shown: object }[] = [
  { name: 'a folder that is being read', state: { initializing: true, writable: false }, shown: { refusal: { notice: 'working' } } },
  { name: 'no folder yet', state: { status: 'not_configured', writable: false }, shown: { choosePromptOpen: true, refusal: null } },
  { name: 'a conflict', state: { status: 'conflict' }, shown: { conflictOpen: true, refusal: null } },
  { name: 'a folder that refuses', state: { writable: false }, shown: { refusal: { notice: 'failed' } } },
  { name: 'a missing folder, of which the view tells', state: { status: 'unavailable', writable: false }, shown: { refusal: null } },
]
for (const { name, state, shown } of refusals) {
  test(`a write is refused with the right words: ${name}`, async () => {
    const { session } = await follow(Promise.resolve(folder(state)))
    session.closeConflict()
    expect(session.actions.requestWrite()).toBe(false)
    expect(session.getView()).toMatchObject(shown)
  })
}

test('everything can be edited where no folder mirrors the content', async () => {
  const browser = new WorkspaceFolderSession(undefined)
  expect(browser.actions.requestWrite()).toBe(false)
  browser.start()
  expect(browser.actions.requestWrite()).toBe(true)
  await expect(browser.actions.chooseFolder()).rejects.toThrow('Local Workspace API is unavailable.')
})

test('a folder whose state can not be read takes no changes', async () => {
  const { session } = await follow(Promise.reject(new Error('EIO')))
  expect(session.getView().state).toMatchObject({ status: 'error', message: 'EIO' })
  expect(session.actions.requestWrite()).toBe(false)
})

test('what was pushed is newer than the first answer', async () => {
  let answer = () => {}
  const first = new Promise<LocalWorkspaceState>((resolve) => (answer = () => resolve(folder({ status: 'scanning' }))))
  const following = follow(Promise.resolve(folder({})), { getLocalWorkspaceFolder: () => first })
  const { session, push } = await following
  push(folder({ status: 'ready' }))
  answer()
  await first
  expect(session.getView().state?.status).toBe('ready')
})

test('a conflict that was put aside comes up again with the next scan, and goes with its solution', async () => {
  const conflict = folder({ status: 'conflict' })
  const { session, push } = await follow(Promise.resolve(conflict), {
    rescanLocalWorkspaceFolder: async () => conflict,
    resolveLocalWorkspaceConflict: async () => folder({}),
  })
  expect(session.getView().conflictOpen).toBe(true)
  session.closeConflict()
  push({ ...conflict, projectCount: 3 })
  expect(session.getView().conflictOpen).toBe(false)
  await session.actions.rescanFolder()
  expect(session.getView()).toMatchObject({ conflictOpen: true, busy: false })
  await session.actions.resolveConflict('use_filesystem')
  expect(session.getView()).toMatchObject({ conflictOpen: false, state: { status: 'ready' } })
})

test('what waits for a folder goes on once the user has chosen one, unless they put it off', async () => {
  const { session, push } = await follow(Promise.resolve(folder({ status: 'not_configured', writable: false })))
  const done: string[] = []
  session.actions.goOnWithFolder(() => done.push('put off'))
  session.closeChoosePrompt()
  push(folder({ status: 'not_configured', writable: false }))
  session.actions.goOnWithFolder(() => done.push('project'))
  push(folder({ status: 'scanning', initializing: true, writable: false }))
  expect(done).toEqual([])
  push(folder({}))
  push(folder({}))
  expect(done).toEqual(['project'])
})
