import { unrecordedUserCanvasCommit } from '#schema/canvas/canvas-history-commit'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { asNode } from '#schema/canvas/node-data'
import type { JsonRecord } from '#schema/record-reading'
import { describeShownMedia } from '#schema/canvas/shown-media-version'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { localStore } from '../library/local-store'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'

/** "save" changes the node itself; "copy" makes a new one beside it. */
export type SaveMode = 'save' | 'copy'

/** The node, and the media of it that the user has worked on. */
export interface EditSubject {
  windowId: string
  blobHash: string
  /** Of an imported picture, of which the node shows a copy that was compressed anew. */
  originalBlobHash?: string | undefined
}

/** The ways in which an edit reaches the canvas. Each looks at the node afresh: an agent may have been at it during any wait. */
export function openEditedNode<Kind extends 'image' | 'video'>(editor: CanvasEditor, kind: Kind, { windowId, blobHash }: EditSubject) {
  const { t, project } = editor.get()
  const type = `${kind}-generation` as const
  const unavailable = () => new Error(t(kind === 'image' ? 'canvas.imageEditor.sourceUnavailable' : 'mediaUpscale.sourceUnavailable'))
  const refused = () => new Error(t('canvas.imageEditor.nodeUnchanged'))
  const store = localStore()
  if (!store) throw unavailable()

  function read() {
    const node = asNode(
      editor.documentRef.current.windows.find(({ id }) => id === windowId),
      type,
    )
    if (!node || !editor.isOpen()) throw unavailable()
    return node
  }

  function requireIdle(): void {
    const data: JsonRecord = read().data
    if (isGenerationRunning(data)) throw new Error(t('mediaHistoryRestore.busy'))
    if (data[`${kind}BlobHash`] !== blobHash) throw unavailable()
  }

  return {
    store,
    read,

    /** Comes before any change in place: a duplicated node has no history, and would lose its original. Answers the version to go back to. */
    async keepOriginal() {
      const versions = await store.listCanvasMediaVersions(project.id, windowId)
      requireIdle()
      const shown = describeShownMedia(project.id, read())
      if (!shown) throw unavailable()
      const kept = versions.filter((version) => version.blobHash === blobHash)
      const original = kept.find(({ isCurrent }) => isCurrent) ?? kept[0] ?? (await store.upsertCanvasMediaVersion(shown))
      requireIdle()
      return original
    },

    queueRun(patch: JsonRecord): void {
      requireIdle()
      if (!editor.updateWindowData(windowId, patch, unrecordedUserCanvasCommit('generation.start'))) throw refused()
    },

    createCopy(operation: string, data: JsonRecord): string {
      const source = read()
      const title = interpolateMessage(t('canvas.imageEditor.copyTitle'), { operation, name: source.title })
      const copyId = editor.createConnectedModuleFromRequest(source, { type, title, data })
      if (!copyId) throw refused()
      return copyId
    },
  }
}
