import { isAbsolute } from 'node:path'
import { z } from 'zod'
import { listMediaExtensions } from '#schema/media-types'
import { id, text } from '../input-fragments'
import { findProject } from '../lookups'
import { replacedFields } from '../replaced-fields'
import { defineTool } from '../tool'
import { PROBE_TIMEOUT_MS } from './given-clips'

export const projectTools = {
  list_projects: defineTool({
    description: "List the user's projects, each with its id and its active World.",
    input: {},
    run: (_input, { localStore }) => localStore.projects.listProjects(),
  }),
  create_project: defineTool({
    description: 'Create an empty project. Its name must be unused.',
    input: { name: text },
    run: ({ name }, { localStore }) => localStore.projects.createProject(name),
  }),
  set_active_project: defineTool({
    description: 'Make a project the active one, which tools fall back to when they are given no project.',
    input: { projectId: id },
    run({ projectId }, { localStore }) {
      const before = { projectId: localStore.settings.getActiveProjectId() }
      localStore.settings.setActiveProjectId(projectId)
      return { ...findProject(localStore, projectId), replaced: before.projectId ? replacedFields(before, { projectId }) : undefined }
    },
  }),
  set_project_active_world: defineTool({
    description: 'Bind a World to a project, whose shots then use its assets and style. null unbinds it.',
    input: { projectId: id, worldId: id.nullable() },
    run({ projectId, worldId }, { localStore }) {
      const before = { worldId: findProject(localStore, projectId)?.activeWorldId }
      const project = localStore.projects.setProjectActiveWorldId(projectId, worldId)
      return { ...project, replaced: replacedFields(before, { worldId }) }
    },
  }),
  import_local_asset: defineTool({
    description:
      'Copy an image, video or sound file that the user named into the studio. Answers its blobHash, by which all other tools take media.',
    input: { filePath: z.string().refine(isAbsolute, 'Must be an absolute path.') },
    async run({ filePath }, { localStore, media }) {
      const extensions = ['image', 'video', 'audio'].flatMap(listMediaExtensions)
      const asset = await localStore.assets.importAssetFile(filePath, { extensions })
      if (asset.kind !== 'audio') return asset
      const probe = await media.probeCanvasExternalMedia(asset.filePath, 'audio', { timeoutMs: PROBE_TIMEOUT_MS }).catch(() => null)
      return { ...asset, durationSeconds: probe?.durationSeconds ?? undefined }
    },
  }),
}
