import type { Object3D } from 'three'

// What a capture has to know of the scene's nodes is in their `userData`.

/** Never in a capture. */
export const EDITOR_ONLY = { editorOnly: true }
export const STAGE_GROUP = { stageSceneId: 'stage' }

export const findStageGroup = (scene: Object3D) => scene.children.find(({ userData }) => userData.stageSceneId === STAGE_GROUP.stageSceneId)

export const findStageObject = (stage: Object3D, objectId: string) =>
  stage.children.find(({ userData }) => userData.stageObjectId === objectId)

/** Answers how to show them again. */
export function hideEditorOnly(scene: Object3D): () => void {
  const hidden: Object3D[] = []
  scene.traverseVisible((node) => node.userData.editorOnly && hidden.push(node))
  for (const node of hidden) node.visible = false
  return () => {
    for (const node of hidden) node.visible = true
  }
}
