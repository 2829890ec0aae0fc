/*
 * Renders the library for browser tests over a store that lives in two arrays. Names become
 * records, the store functions read and replace those records, and a small wrapper feeds the query
 * result into ProjectHome much as an app would. A test gets the screen, a mock that records what
 * was opened, and a function that switches the section. Caches and local storage are emptied when
 * the test ends.
 */
import { toast } from 'sonner'
import { onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { LocalProject } from '#schema/records/project'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import type { WorldSummary } from '#schema/records/world'
import { TooltipProvider } from '../../foundation/overlays'
import { I18nProvider } from '../../foundation/texts/i18n'
import { Toaster } from '../../foundation/toasts'
import type { LocalStore } from '../../library/local-store'
import { useProjectStateQuery } from '../../library/projects/project-queries'
import { queryClient } from '../../library/query-cache'
import { QueryCacheProvider } from '../../library/query-cache-provider'
import { provideLocalStore } from '../../library/test-bridge'
import { deleted, folderState } from '../../library/test-shell'
import { type HomeSectionName, ProjectHome } from './project-home'

/** The later in the list, the older. */
const timeOf = (index: number) => new Date(Date.UTC(2024, 11, 24) - index * 3_600_000).toISOString()

/**
 * Made for map, which supplies the index: the third name is two hours older than the first. Since
 * the id is the name, names within one library must differ, or renaming and deleting would hit
 * several records.
 */
function projectNamed(name: string, index: number): LocalProject {
  const times = { createdAt: timeOf(index), updatedAt: timeOf(index) }
  return { id: name, name, workspaceId: LOCAL_SHARED_WORKSPACE_ID, documentStorageKey: name, activeWorldId: null, ...times }
}

/**
 * Follows the same scheme as projectNamed, so the first project and the first world have equal
 * times.
 */
function worldNamed(name: string, index: number): WorldSummary {
  const times = { createdAt: timeOf(index), updatedAt: timeOf(index) }
  return { id: name, name, workspaceId: LOCAL_SHARED_WORKSPACE_ID, ownerId: null, revision: 1, status: 'draft', ...times }
}

interface Library {
  projects?: readonly string[]
  worlds?: readonly string[]
  section?: HomeSectionName
  /**
   * Spread last into the store, so a function given here replaces the one in memory, for example
   * to let a call fail.
   */
  store?: Partial<LocalStore>
}

/** The library over a store in memory, in a window with four columns. Ids are names. */
export async function renderHome({ projects = [], worlds = [], section = 'all', store = {} }: Library = {}) {
  // The number of columns depends on the width, so this comes before rendering.
  await page.viewport(1280, 900)
  // Registered before anything is rendered, so the cleanup also runs when rendering fails. The
  // query client is shared by the tests of a module, and lists left in it could show up in the
  // next test.
  onTestFinished(() => {
    // A notice would cover the buttons of the next test.
    toast.dismiss()
    queryClient.clear()
    localStorage.clear()
  })
  // Changes assign new arrays instead of altering the old ones, so a list already handed out stays
  // as it was and the next read returns the new one.
  let storedProjects = projects.map(projectNamed)
  let storedWorlds = worlds.map(worldNamed)
  provideLocalStore({
    listProjects: async () => storedProjects,
    getActiveProjectId: async () => null,
    // The first project still stored counts as the starter, and an empty library has none.
    // Deleting the first one passes the role on to the second.
    getStarterProjectId: async () => storedProjects[0]?.id ?? null,
    listWorkspaces: async () => [],
    listWorlds: async () => storedWorlds,
    getProjectCover: async () => [],
    getWorld: async () => null,
    // Changes the name and leaves the id: after renaming 'A' to 'B', the project is still found
    // and opened as 'A'.
    renameProject: async (id, name) => {
      storedProjects = storedProjects.map((project) => (project.id === id ? { ...project, name } : project))
      return storedProjects.find((project) => project.id === id)!
    },
    deleteProject: async (id) => {
      storedProjects = storedProjects.filter((project) => project.id !== id)
      return deleted(id)
    },
    archiveWorld: async (id) => {
      storedWorlds = storedWorlds.filter((world) => world.id !== id)
      return deleted(id, { kind: 'world' })
    },
    getLocalWorkspaceFolder: async () => folderState(),
    // Takes a listener and drops it, returning an unsubscribe function that does nothing. The
    // store therefore announces no change, and new data shows once a query reads again.
    onDidChange: () => () => {},
    onProjectPackageImportProgress: () => () => {},
    ...store,
  })
  // Serves projects and worlds alike, so a test tells them apart by the id it was called with.
  const opened = vi.fn<(id: string) => void>()
  // Defined once per renderHome call, outside view. A rerender thus meets the same component type
  // and keeps its state, which is what makes switching sections testable.
  function Home(props: { section: HomeSectionName }) {
    const { data, isPending, isLoadingError, refetch } = useProjectStateQuery()
    return (
      <ProjectHome
        {...props}
        projects={data?.projects ?? []}
        starterProjectId={data?.starterProjectId ?? null}
        isLoading={isPending}
        onRetryLoading={isLoadingError ? refetch : undefined}
        onCreateProject={() => {}}
        onOpenProject={opened}
        onOpenWorld={opened}
        onBack={() => {}}
        onViewAllProjects={() => {}}
        onViewAllWorlds={() => {}}
      />
    )
  }
  const view = (shown: HomeSectionName) => (
    <I18nProvider>
      <QueryCacheProvider>
        <TooltipProvider>
          <div style={{ position: 'fixed', inset: 0 }}>
            <Home section={shown} />
          </div>
          <Toaster />
        </TooltipProvider>
      </QueryCacheProvider>
    </I18nProvider>
  )
  const screen = await render(view(section))
  return { screen, opened, show: (shown: HomeSectionName) => screen.rerender(view(shown)) }
}

/**
 * numbered('World', 3) gives 'World 1', 'World 2' and 'World 3'.
 */
export const numbered = (name: string, count: number) => Array.from({ length: count }, (_, index) => `${name} ${index + 1}`)
