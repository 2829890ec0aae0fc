/*
 * Works out which names a generated script gives its project and World, and stores them.
 * `resolveNaming` gathers the facts from the editor and leaves the choice to
 * `resolveScriptGeneratedNaming`; `renameAfterScript` then carries out the result, skipping a name
 * that is empty or absent.
 */
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import type { WorldRecord } from '#schema/records/world'
import { resolveScriptGeneratedNaming, type ScriptNaming } from '#interface-rules/script-generation/generated-naming'
import { isScriptStyleWorldForNode } from '#interface-rules/styles/style-world'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { loadProjectState } from '../../library/projects/stored-projects'
import { queryClient } from '../../library/query-cache'
import { listStoredWorlds, updateStoredWorld } from '../../library/worlds/stored-worlds'
import { showWorldRecord } from '../../library/worlds/world-cache'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { suggestWorldName } from '../../world-library/project-world/suggest-world-name'

interface NamedScript {
  node: { id: string; title: string }
  title: string
  world: WorldRecord
  isFirstOfNode: boolean
}

export function resolveNaming(editor: CanvasEditor, { node, title, world, isFirstOfNode }: NamedScript): ScriptNaming {
  const { project, t } = editor.get()
  // Looks only at other script nodes that hold a script. One such node is enough for this script
  // not to count as the project's first.
  const hasOtherScript = editor.documentRef.current.windows.some(({ id, type, data }) => type === 'script' && id !== node.id && data.script)
  return resolveScriptGeneratedNaming({
    generatedTitle: title,
    fallbackNodeTitle: node.title,
    isFirstGeneratedScript: isFirstOfNode && !hasOtherScript,
    projectName: project.name,
    worldName: world.name,
    automaticWorldNameBase: suggestWorldName(editor, node.id),
    worldCreatedForScript: isScriptStyleWorldForNode(world, project.id, node.id),
    formatWorldName: (name) => interpolateMessage(t('canvas.scriptDialog.generatedNaming.worldName'), { title: name }),
  })
}

/** The user has chosen neither name, so one that is taken gets a number. */
export async function renameAfterScript(editor: CanvasEditor, worldId: string, { projectName, worldName }: ScriptNaming): Promise<void> {
  // Each rename has its own `try`, so a project that can't be renamed doesn't keep the World from
  // its name. Failures are logged and not thrown, so the caller never sees them.
  try {
    if (projectName) {
      const { projects } = await loadProjectState()
      // Compared with the stored projects at this moment: if another one is called `Rain`, this
      // becomes `Rain-1`.
      await editor.onProjectRename(createUniqueNumberedEntityName(projectName, projects, editor.get().project.id))
    }
  } catch (error) {
    console.error('Automatic project rename after first script generation failed.', error)
  }
  try {
    if (worldName) {
      const name = createUniqueNumberedEntityName(worldName, await listStoredWorlds(), worldId)
      // The record that the store returns goes into the query cache, so the new name shows without
      // loading the Worlds again.
      showWorldRecord(queryClient, await updateStoredWorld(worldId, { name }))
    }
  } catch (error) {
    console.error('Automatic World rename after first script generation failed.', error)
  }
}
