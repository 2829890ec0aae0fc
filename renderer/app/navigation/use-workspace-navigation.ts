/*
 * Keeps the current view, the library section and the way back, and moves between them. A move by
 * navigate goes through apply, which checks that the target can still be reached and tells the
 * store which project is active, and then through show, which sets the state and stores the view
 * for the account. The way back is a list of locations that only navigating adds to and going back
 * shortens. Until the project state has arrived, a view without a known project stays undecided.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import type { LocalProject } from '#schema/records/project'
import { useSetActiveProjectMutation } from '../../library/projects/project-mutations'
import { projectQueryKeys } from '../../library/projects/project-query-keys'
import type { ProjectState } from '../../library/projects/stored-projects'
import { type ActiveWorkspaceView, readActiveWorkspaceView, storeActiveWorkspaceView } from './active-workspace-view'
import { type HomeSection, isSameWorkspaceNavigationLocation, pushLocation, type WorkspaceNavigationLocation } from './workspace-location'

interface Options {
  accountKey: string
  signedIn: boolean
  projectState: ProjectState | undefined
}

export interface WorkspaceNavigation {
  view: ActiveWorkspaceView
  homeSection: HomeSection
  /** What a project view shows; undefined while the list lacks it, and for every other view. */
  project: LocalProject | undefined
  navigate: (location: WorkspaceNavigationLocation) => void
  navigateBack: (fallback?: WorkspaceNavigationLocation) => void
  /** To the library, with no way back. */
  openHome: () => void
  /** For a project that the store has made its active one already. */
  enterCreatedProject: (projectId: string) => void
}

/** Where the user is, and the ways from there. */
export function useWorkspaceNavigation({ accountKey, signedIn, projectState }: Options): WorkspaceNavigation {
  const cache = useQueryClient()
  const setActiveProject = useSetActiveProjectMutation()
  // Read for the first render only. A changed accountKey does not by itself load that account's
  // view.
  const [view, setView] = useState(() => readActiveWorkspaceView(accountKey))
  const [homeSection, setHomeSection] = useState<HomeSection>(view.kind === 'world' ? view.returnSection : 'all')
  // A ref, because no render depends on it. It goes with the component, so after a reload the way
  // back is empty.
  const history = useRef<readonly WorkspaceNavigationLocation[]>([])

  // Decided once: a project that becomes the active one later, such as an imported one, is not to open by itself.
  if (projectState && (view.kind === 'stored' || (view.kind === 'project' && view.projectId === undefined))) {
    const active = projectState.projects.find(({ id }) => id === projectState.activeProjectId)
    // Setting state during render is fine here because it ends itself: the new view is either home
    // or a project with an id, and neither meets the condition again.
    setView(active ? { kind: 'project', projectId: active.id, hasOpenedByItself: true } : { kind: 'home' })
  }
  const projectId = view.kind === 'project' ? view.projectId : undefined
  const hasOpenedByItself = view.kind === 'project' && view.hasOpenedByItself === true
  // Whoever signs in there stays there.
  useEffect(() => {
    // show stores the views it sets, but a project that opened by itself never went through it. A
    // new accountKey stores it again under that key.
    if (projectId !== undefined && hasOpenedByItself)
      storeActiveWorkspaceView(accountKey, { kind: 'project', projectId, hasOpenedByItself })
  }, [accountKey, projectId, hasOpenedByItself])
  const project = projectState?.projects.find(({ id }) => id === projectId)
  const current = locationOf(view, homeSection, project)

  function show(next: Exclude<ActiveWorkspaceView, { kind: 'stored' }>, section: HomeSection = homeSection) {
    setHomeSection(section)
    setView(next)
    storeActiveWorkspaceView(accountKey, next)
  }

  function apply(location: WorkspaceNavigationLocation) {
    // The cache may be newer than the state of the last render. With neither at hand the list is
    // empty, and a project location leads to the project library.
    const { projects } = cache.getQueryData<ProjectState>(projectQueryKeys.state) ?? projectState ?? { projects: [] }
    if (location.kind === 'project') {
      // It may have been deleted since.
      if (!projects.some(({ id }) => id === location.projectId)) return apply({ kind: 'projects' })
      show(location, 'projects')
      setActiveProject.mutate(location.projectId)
      return
    }
    // Without a session there is no profile to show, for instance when going back to it after
    // signing out.
    if (location.kind === 'profile' && !signedIn) return apply({ kind: 'home' })
    // Every place other than a project clears the store's active project, settings included. Going
    // back to the project sets it again.
    setActiveProject.mutate(null)
    if (location.kind === 'world') show(location, location.returnSection)
    else if (location.kind === 'home') show({ kind: 'home' }, 'all')
    else if (location.kind === 'projects' || location.kind === 'worlds') show({ kind: 'home' }, location.kind)
    else show({ kind: location.kind })
  }

  return {
    view,
    homeSection,
    project,
    navigate(location) {
      // Choosing the place one is in already adds no step, which would make the way back seem
      // stuck.
      if (isSameWorkspaceNavigationLocation(location, current)) return
      history.current = pushLocation(history.current, current)
      apply(location)
    },
    navigateBack(fallback = { kind: 'home' }) {
      // Nothing is pushed here, so going back twice goes two steps back. On an empty list at gives
      // undefined and the fallback applies.
      const last = history.current.at(-1)
      history.current = history.current.slice(0, -1)
      apply(last ?? fallback)
    },
    openHome() {
      history.current = []
      apply({ kind: 'home' })
    },
    enterCreatedProject(createdId) {
      // Goes around apply on purpose: the cached list may lack the new project still, and apply
      // would then lead to the library. The store needs no telling either.
      history.current = pushLocation(history.current, current)
      show({ kind: 'project', projectId: createdId }, 'projects')
    },
  }
}

function locationOf(view: ActiveWorkspaceView, homeSection: HomeSection, project: LocalProject | undefined): WorkspaceNavigationLocation {
  switch (view.kind) {
    case 'world':
    case 'profile':
    case 'settings':
    case 'trash':
      return view
  }
  // A project view whose project is not in the list counts as the library section behind it: with
  // section 'projects' the location is { kind: 'projects' }, with 'all' it is home.
  if (project) return { kind: 'project', projectId: project.id }
  return { kind: homeSection === 'all' ? 'home' : homeSection }
}
