/*
 * Wraps the writes of stored projects in mutations that keep the cached project state in step. The
 * store is written first and the cache is patched only after success, so there is no optimistic
 * change to roll back. The deletion of several projects is the exception on failure: part of it
 * may have been done, so the state is read again.
 */
import { useMutation } from '@tanstack/react-query'
import type { LocalProject } from '#schema/records/project'
import { localizeUserError } from '../../foundation/errors'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { useDuplicateNameToast } from '../worlds/use-duplicate-name-toast'
import { changeProjectState, hideProjects, showProject, upsertProject } from './project-cache'
import { projectQueryKeys } from './project-query-keys'
import {
  createStoredProject,
  createStoredProjectFromWorld,
  deleteStoredProject,
  renameStoredProject,
  setStoredActiveProjectId,
  setStoredProjectActiveWorldId,
  touchStoredProject,
} from './stored-projects'

/** Takes a name, or a name and the world that the project begins with. The new project becomes the active one. */
export function useCreateProjectMutation() {
  const { t } = useI18n()
  const warnOfDuplicateName = useDuplicateNameToast()
  return useMutation({
    // A plain string such as 'Ferry' makes a project without a given world; an object takes the
    // other path.
    mutationFn: async (input: string | { name: string; worldId: string }) => {
      const project = await (typeof input === 'string'
        ? createStoredProject(input)
        : createStoredProjectFromWorld(input.name, input.worldId))
      // The project must exist before its id can be the active one, and both writes must succeed
      // before the cache changes.
      await setStoredActiveProjectId(project.id)
      return project
    },
    // List and active id change in one update, so the cache never names an active project that it
    // doesn't list yet.
    onSuccess: (project, _input, _result, { client }) =>
      changeProjectState(client, ({ projects }) => ({ projects: upsertProject(projects, project), activeProjectId: project.id })),
    // The duplicate-name handler tells whether it has dealt with the error; the general toast
    // follows only if not, so one failure gives one message.
    onError: (error) => {
      if (!warnOfDuplicateName(error)) appToast.errorFrom(error, localizeUserError(error, t, 'common.errors.requestFailed'))
    },
  })
}

export function useSetActiveProjectMutation() {
  return useMutation({
    mutationFn: (projectId: string | null) => setStoredActiveProjectId(projectId),
    // The new id is taken from the input, and null clears the choice.
    onSuccess: (_nothing, activeProjectId, _result, { client }) => changeProjectState(client, () => ({ activeProjectId })),
  })
}

/** Moves the project to the top of the list. */
export function useTouchProjectMutation() {
  return useMutation({
    mutationFn: (project: LocalProject) => touchStoredProject(project),
    // When the store answers no project, `touchStoredProject` hands back the one passed in, so
    // there is one to show here.
    onSuccess: (project, _input, _result, { client }) => showProject(client, project),
  })
}

export function useRenameProjectMutation() {
  return useMutation({
    mutationFn: ({ project, name }: { project: LocalProject; name: string }) => renameStoredProject(project, name),
    onSuccess: (project, _input, _result, { client }) => showProject(client, project),
    onError: useDuplicateNameToast(),
  })
}

export function useSetProjectActiveWorldMutation() {
  return useMutation({
    mutationFn: ({ project, worldId }: { project: LocalProject; worldId: string | null }) =>
      setStoredProjectActiveWorldId(project, worldId),
    onSuccess: (project, _input, _result, { client }) => showProject(client, project),
  })
}

export function useDeleteProjectMutation() {
  return useMutation({
    mutationFn: (project: LocalProject) => deleteStoredProject(project),
    // The store answers nothing, so the id comes from the input.
    onSuccess: (_nothing, project, _result, { client }) => hideProjects(client, [project.id]),
  })
}

/** Stops at the first project that can't be deleted. */
export function useDeleteProjectsMutation() {
  return useMutation({
    mutationFn: async (projects: readonly LocalProject[]) => {
      // One after another: if the second of three fails, the first is gone and the third is never
      // tried.
      for (const project of projects) await deleteStoredProject(project)
      return projects.map(({ id }) => id)
    },
    onSuccess: (projectIds, _projects, _result, { client }) => hideProjects(client, projectIds),
    // The error doesn't say which projects went before it. `void` lets the mutation settle without
    // waiting for the new read.
    onError: (_error, _projects, _result, { client }) => void client.invalidateQueries({ queryKey: projectQueryKeys.state }),
  })
}
