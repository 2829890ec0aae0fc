import { activateCanvasMediaVersionInDocument } from '#schema/canvas/activate-media-version'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { findScriptShot, mapGeneratedScripts, readGuideBoardBinding } from '#schema/canvas/script-shots'
import { toList } from '#schema/record-reading'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import { type LocalStore, localStore } from '../../library/local-store'
import type { CanvasEditor } from '../editor/canvas-editor'

export interface MediaVersionActions {
  /** Shows earlier media of a node again. Rejects with a text for the user while the node is busy. */
  activateMediaVersion: (version: Pick<LocalCanvasMediaVersion, 'id' | 'windowId' | 'mediaKind' | 'blobHash'>) => Promise<void>
}

export function createMediaVersionActions(editor: CanvasEditor): MediaVersionActions {
  const { get, documentRef } = editor

  return {
    async activateMediaVersion({ id: versionId, windowId, mediaKind, blobHash }) {
      const store = localStore()
      if (!store) throw new Error('Local storage is unavailable.')
      const window = documentRef.current.windows.find(({ id }) => id === windowId)
      if (!window) throw new Error('Canvas media node was not found.')
      const { t, project } = get()
      if (window.data.status === 'generating' || window.data.status === 'queued') throw new Error(t('mediaHistoryRestore.busy'))
      const version = await store.activateCanvasMediaVersion({ projectId: project.id, windowId, versionId })
      const next = activateCanvasMediaVersionInDocument(documentRef.current, version)
      editor.saveDocument(next, ignoredCanvasHistoryCommit('media-version.activate'))
      if (mediaKind === 'image') await bindGuideBoardToShot(store, documentRef.current, windowId, blobHash)
    },
  }
}

/** The board that an image node shows is also the one that the video of its shot is made with. */
export async function bindGuideBoardToShot(store: LocalStore, { windows }: CanvasDocument, windowId: string, motionBoardBlobHash: string) {
  const board = windows.find(({ id, type }) => id === windowId && type === 'image-generation')
  const binding = board && readGuideBoardBinding(board.data)
  const script = binding && mapGeneratedScripts(windows).get(String(binding.scriptWindowId))
  const productionShotId = findScriptShot(script, binding?.shotId, binding?.shotIndex)?.productionShotId
  const shot = productionShotId && (await store.getShot(productionShotId))
  if (!shot) return
  const { referencePolicy } = shot
  const [characterRefs, propRefs] = [toList(referencePolicy.characterRefs), toList(referencePolicy.propRefs)]
  await store.updateShot(shot.id, { referencePolicy: { ...referencePolicy, characterRefs, propRefs, motionBoardBlobHash } })
}
