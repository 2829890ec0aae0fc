/*
 * Joins one stage node to the workspace that edits it. The window id picks both the editing
 * session and the node's title in the document, while the active world supplies the characters and
 * the panorama pictures. Without a world both lists are empty and the workspace still opens.
 */
import { useMemo } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import type { WorldBundle } from '#schema/records/world'
import { useI18n } from '../foundation/texts/i18n'
import { useCanvasEditor, useEditorState } from '../workbench/editor/editor-context'
import { getWorkbenchNodeTitle } from '../workbench/node-types/node-title'
import { findDirectorStageWindow } from './director-stage-window'
import type { PanoramaOption } from './inspectors/panorama-fields'
import { stageSessionOf } from './stage-sessions'
import { DirectorStageWorkspace } from './workspace/director-stage-workspace'

/** The workspace of one stage node, with what the project's world has to offer it. */
export function DirectorStageDialog({ windowId, onClose }: { windowId: string; onClose: () => void }) {
  const { t } = useI18n()
  const session = stageSessionOf(useCanvasEditor(), windowId)
  const title = useEditorState(({ document }) => findDirectorStageWindow(document, windowId)?.title)
  const world = useEditorState((state) => state.activeWorld)
  const panoramaOptions = useMemo(() => (world ? listScenePictures(world) : []), [world])
  // An empty title, like a missing node, gives way to the translated name of the node type.
  return (
    <DirectorStageWorkspace
      {...{ session, panoramaOptions, onClose }}
      title={title || getWorkbenchNodeTitle('director-stage', t)}
      worldCharacters={world?.characters ?? []}
    />
  )
}

/**
 * Scenes set the order and the names: a scene "Quay" with three assets yields "Quay", "Quay 2" and
 * "Quay 3". An asset whose parent is no scene is left out.
 */
function listScenePictures({ scenes, sceneAssets }: WorldBundle): PanoramaOption[] {
  return scenes.flatMap((scene) =>
    sceneAssets
      .filter(({ parentId }) => parentId === scene.id)
      .map(({ blobHash }, index) => ({
        blobHash,
        imageUrl: createTovanAssetUrl(blobHash),
        name: index > 0 ? `${scene.name} ${index + 1}` : scene.name,
      })),
  )
}
