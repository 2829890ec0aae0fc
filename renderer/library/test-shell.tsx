/*
 * Renders the whole app for a test against a fake `window.tovan`. The store answers from an array
 * and a variable that the test can read back, and methods given by the test replace these answers.
 * Everything is put in place before the first render and removed when the test ends. Two builders
 * at the end fill in complete records, so that a test states just the fields it is about.
 */
import { onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { LocalWorkspaceState, RecycleBinItem } from '#bridge/local-store/workspace-folder'
import type { LocalProject } from '#schema/records/project'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { I18nProvider } from '../foundation/texts/i18n'
import { App } from '../app/app'
import type { LocalStore } from './local-store'
import { queryClient } from './query-cache'
import { QueryCacheProvider } from './query-cache-provider'
import type { AccountService } from './account/account-service'
import type { DatabaseRecoveryService } from '../app/database-recovery/database-recovery-service'
import type { InterfaceParts } from './interface-parts'

interface Program {
  /** Their ids are their names. */
  projects?: readonly string[]
  activeProject?: string | null
  store?: Partial<LocalStore>
  auth?: Partial<AccountService>
  databaseRecovery?: Partial<DatabaseRecoveryService>
  /** Its methods, as far as a test needs them. */
  byok?: object
  parts?: Partial<InterfaceParts>
}

/**
 * Stands in for parts that a test doesn't look at.
 */
const Blank = () => null
const BLANK_PARTS: InterfaceParts = {
  ...{ Project: Blank, World: Blank, Settings: Blank, Profile: Blank, SignInDialog: Blank, CreditRechargeHost: Blank },
  ...{ DesktopUpdateDetails: Blank, GenerationQuickAccess: Blank, ConversationUpgrade: Blank },
  // Has to pass its children on: a blank one would hide whatever the app puts inside it.
  DesktopUpdateProvider: ({ children }) => children,
  saveOpenCanvases: async () => {},
}

const TIME = '2024-12-24T08:00:00.000Z'

/** The whole interface over a store in memory. A request that isn't given fails, and a part shows nothing. */
export async function renderApp({ projects = [], activeProject = null, store, parts = {}, ...services }: Program = {}) {
  await page.viewport(1280, 900)
  // These records are shared by the answers below and the returned `stored`, so a test sees
  // projects that the interface creates.
  const stored = projects.map(
    (name): LocalProject => ({
      id: name,
      name,
      workspaceId: LOCAL_SHARED_WORKSPACE_ID,
      documentStorageKey: name,
      activeWorldId: null,
      createdAt: TIME,
      updatedAt: TIME,
    }),
  )
  let active = activeProject
  const answers: Partial<LocalStore> = {
    // A copy, because `createProject` changes `stored` in place, and a list that was already
    // handed out must not change with it.
    listProjects: async () => [...stored],
    getActiveProjectId: async () => active,
    setActiveProjectId: async (id) => {
      active = id ?? null
    },
    // Takes the remaining fields from the first project, so a test that creates one should start
    // with at least one. The new project goes to the front and is then also the one that
    // `getStarterProjectId` answers.
    createProject: async (name) => {
      const project = { ...stored[0]!, id: name, name }
      stored.unshift(project)
      return project
    },
    getStarterProjectId: async () => stored[0]?.id ?? null,
    getLocalWorkspaceFolder: async () => folderState(),
    listWorkspaces: async () => [],
    listWorlds: async () => [],
    getCanvasDocument: async () => null,
    getProjectCover: async () => [],
    ...store,
  }
  // Looks a method up in three steps: a known answer wins, a name that starts with 'on' is a
  // subscription that never fires and returns its unsubscriber, and anything else rejects with its
  // name. A forgotten answer thus shows up as a failed request instead of a missing function.
  const localStore = new Proxy(answers, {
    get(known, name: keyof LocalStore) {
      if (name in known) return known[name]
      if (name.startsWith('on')) return () => () => {}
      return () => Promise.reject(new Error(`No handler registered for 'localStore.${name}'`))
    },
  })
  // Configurable, or the cleanup could not delete it and the next test could not define its own.
  Object.defineProperty(window, 'tovan', { value: { localStore, ...services }, configurable: true })
  // Registered before rendering, so it also runs if that fails. The query client is shared by the
  // module, and its cached answers would otherwise reach the next test.
  onTestFinished(() => {
    Reflect.deleteProperty(window, 'tovan')
    queryClient.clear()
    localStorage.clear()
    sessionStorage.clear()
  })
  const view = () => (
    <I18nProvider>
      <QueryCacheProvider>
        <div style={{ position: 'fixed', inset: 0 }}>
          <App parts={{ ...BLANK_PARTS, ...parts }} />
        </div>
      </QueryCacheProvider>
    </I18nProvider>
  )
  // `activeProject` is a function because the variable is reassigned later. `reload` renders again
  // over the same store, and clears neither the query cache nor the browser's storage.
  return { screen: await render(view()), stored, activeProject: () => active, reload: () => render(view()) }
}

export const folderState = (state: Partial<LocalWorkspaceState> = {}): LocalWorkspaceState => ({
  rootPath: '/films',
  workspaceId: 'f',
  status: 'ready',
  initializing: false,
  initializationProgress: null,
  projectCount: 0,
  worldCount: 0,
  lastScanAt: TIME,
  message: null,
  conflict: null,
  legacyBrowse: false,
  writable: true,
  recoveryDirectory: '',
  ...state,
})

/** Its id is its name. */
export const deleted = (displayName: string, item: Partial<RecycleBinItem> = {}): RecycleBinItem => ({
  id: displayName,
  kind: 'project',
  entityId: displayName,
  displayName,
  scope: 'local',
  scopeLabel: 'local',
  originalRelativePath: '',
  deletedAt: TIME,
  parentId: null,
  parentName: null,
  previewBlobHash: null,
  previewMedia: [],
  previewText: null,
  previewScript: null,
  nodeType: null,
  ...item,
})
