/*
 * Runs the export, choice and import of project packages as mutations and records an event for
 * exports and imports that come through. An import needs the earlier choice, whose selection id it
 * passes on with the user's decisions. It can change projects and worlds alike, so both cached
 * lists are read again afterwards.
 */
import { useMutation } from '@tanstack/react-query'
import type { ProjectImportModes } from '#bridge/local-store/packages'
import type { LocalProject } from '#schema/records/project'
import { captureAnalyticsEvent } from '../analytics/analytics'
import { worldQueryKeys } from '../worlds/world-query-keys'
import { exportStoredProjectPackage, importStoredProjectPackage, selectStoredProjectPackage } from './project-packages'
import { projectQueryKeys } from './project-query-keys'

/** The data is null when the user has named no file. */
export function useExportProjectPackageMutation() {
  return useMutation({
    mutationFn: ({ project, options }: { project: LocalProject; options?: { embedWorld?: boolean } }) =>
      exportStoredProjectPackage(project, options),
    onSuccess: (exported, { options }) => {
      // A cancelled export also ends here, with null, and isn't counted. Options left out are
      // recorded as false.
      if (exported) captureAnalyticsEvent('project package exported', { embed_world: options?.embedWorld ?? false })
    },
  })
}

/** Lets the user choose a package, to be imported in a second step. The data is null when there is none. */
export function useSelectProjectPackageMutation() {
  return useMutation({ mutationFn: () => selectStoredProjectPackage() })
}

interface ProjectPackageImportRequest {
  selectionId: string
  options: ProjectImportModes
  onProgress: (share: number) => void
}

export function useImportProjectPackageMutation() {
  return useMutation({
    mutationFn: ({ selectionId, options, onProgress }: ProjectPackageImportRequest) =>
      importStoredProjectPackage(selectionId, options, onProgress),
    onSuccess: ({ projectImportMode }, _input, _result, { client }) => {
      // The mode is read from the result, because the options may name none.
      captureAnalyticsEvent('project package imported', { import_mode: projectImportMode })
      // Neither refetch is awaited, so the mutation is done before the lists are up to date.
      void client.invalidateQueries({ queryKey: projectQueryKeys.state })
      void client.invalidateQueries({ queryKey: worldQueryKeys.list })
    },
  })
}
