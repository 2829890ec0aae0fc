/*
 * Changes the cached list of projects directly, so that views reading it follow without a new
 * request. `showProject` and `hideProjects` both go through `changeProjectState`, which merges
 * their part into the state under one query key. Nothing here writes to the store; that remains
 * the caller's task.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { LocalProject } from '#schema/records/project'
import { projectQueryKeys } from './project-query-keys'
import type { ProjectState } from './stored-projects'

/**
 * The starting point when the list hasn't been read yet, so a change can be applied to an empty
 * cache as well.
 */
const NO_PROJECTS: ProjectState = { projects: [], activeProjectId: null, starterProjectId: null }

/** A project that the list didn't have goes to its front. */
export function upsertProject(projects: readonly LocalProject[], project: LocalProject): LocalProject[] {
  // With a and b listed, c gives c, a, b, while a new b replaces the old one in its place. The
  // given list is never altered.
  if (!projects.some(({ id }) => id === project.id)) return [project, ...projects]
  return projects.map((listed) => (listed.id === project.id ? project : listed))
}

/** Shows a change at once. In a plain browser nothing else tells of it. */
export function changeProjectState(cache: QueryClient, change: (state: ProjectState) => Partial<ProjectState>): void {
  // Only the fields that `change` returns are replaced; the others keep their values.
  cache.setQueryData<ProjectState>(projectQueryKeys.state, (state = NO_PROJECTS) => ({ ...state, ...change(state) }))
}

export function showProject(cache: QueryClient, project: LocalProject): void {
  changeProjectState(cache, ({ projects }) => ({ projects: upsertProject(projects, project) }))
}

export function hideProjects(cache: QueryClient, projectIds: readonly string[]): void {
  // Hiding the active or the starter project also clears its id, which would otherwise point to a
  // project no longer listed.
  const unlessHidden = (id: string | null) => (id !== null && projectIds.includes(id) ? null : id)
  changeProjectState(cache, ({ projects, activeProjectId, starterProjectId }) => ({
    projects: projects.filter(({ id }) => !projectIds.includes(id)),
    activeProjectId: unlessHidden(activeProjectId),
    starterProjectId: unlessHidden(starterProjectId),
  }))
}
