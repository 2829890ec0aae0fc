import type { CanvasConnection, CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { createId } from '#schema/canvas/create-id'
import { firstOfEach, getPinnedReferenceIds, type ManualReference, manualReferenceId } from '#schema/canvas/generation-inputs/index'
import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import type { ReferenceMediaKind } from '#schema/generation/media-requests'
import { inferReferenceMediaKind } from '#schema/generation/reference-media-kind'
import { listMediaExtensions } from '#schema/media-types'
import { toRecord, toTexts } from '#schema/record-reading'
import type { StoredAsset } from '#schema/records/stored-asset'
import { localizeUserError } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { AssetFileBatchUnavailableError, importStoredAssetFiles } from '../../library/asset-files/stored-asset-files'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { patchNode } from '../latest-node'
import { type ReferenceAllowance, type ReferenceCounts, type ReferenceFileIssue, validateReferenceFileSelection } from './reference-limits'
import { readUploads, type StripItem } from './strip-items'

function uploadsPatch({ type }: CanvasWindow, uploads: ManualReference[]): VideoGenerationData {
  return type === 'video-generation'
    ? { manualReferenceMedia: uploads, manualReferenceImages: undefined }
    : { manualReferenceImages: uploads }
}

export async function uploadManualReferenceMedia(
  editor: CanvasEditor,
  { id, type }: Pick<CanvasWindow, 'id' | 'type'>,
  counts: ReferenceCounts,
  allowance: ReferenceAllowance,
): Promise<void> {
  const { t } = editor.get()
  let refusal = ''
  const kinds: ReferenceMediaKind[] = type === 'video-generation' ? ['image', 'video', 'audio'] : ['image']
  try {
    const imported = await importStoredAssetFiles({ extensions: kinds.flatMap(listMediaExtensions) }, (files) => {
      const issue = validateReferenceFileSelection(files, counts, allowance)
      refusal = issue ? describeIssue(issue, t) : ''
      return refusal || null
    })
    if (!imported || !editor.isOpen()) return
    patchNode(editor, id, (node) => addUploads(node, imported.assets))
    const files = imported.failed.map(({ fileName }) => fileName).join(', ')
    if (files) appToast.error(interpolateMessage(t('canvas.references.batchFailed'), { files }))
  } catch (error) {
    console.error('[TovanStudio][canvas] import media reference failed', error)
    if (!editor.isOpen()) return
    if (error instanceof AssetFileBatchUnavailableError) appToast.error(t('canvas.references.batchRestartRequired'))
    else appToast.errorFrom(error, refusal || localizeUserError(error, t, 'common.errors.referenceUploadFailed'))
  }
}

function addUploads(node: CanvasWindow, assets: readonly StoredAsset[]): VideoGenerationData | undefined {
  const known = readUploads(node)
  const addedAt = new Date().toISOString()
  const added = firstOfEach(assets, ({ blobHash }) => blobHash)
    .filter(({ blobHash }) => !known.some((upload) => upload.blobHash === blobHash))
    .map(({ blobHash, fileName, mimeType, sizeBytes, previewUrl }) => ({
      ...{ id: createId('reference'), blobHash, label: fileName, fileName, mimeType, sizeBytes, previewUrl, addedAt },
      mediaKind: inferReferenceMediaKind(mimeType, fileName),
    }))
  return added.length > 0 ? uploadsPatch(node, [...known, ...added]) : undefined
}

function describeIssue(issue: ReferenceFileIssue, t: Translate): string {
  if (issue.reason !== 'limit') {
    return t(issue.reason === 'unsupported_file' ? 'canvas.import.errors.unsupported' : 'canvas.references.batchUnsupportedKind')
  }
  const kind = t(`canvas.references.batchKinds.${issue.kind}`)
  return interpolateMessage(t('canvas.references.batchLimitExceeded'), { kind, max: issue.max })
}

/** The given one, and those by which other nodes show the same character, place or thing: all of them are one reference. */
function listConnectionsOfAsset({ connections, windows }: CanvasDocument, windowId: string, connectionId: string): string[] {
  const nodes = indexWindows(windows)
  const entityOf = ({ fromWindowId }: CanvasConnection) => asNode(nodes.get(fromWindowId), 'world-asset')?.data.entityId
  const inputs = connections.filter(({ toWindowId }) => toWindowId === windowId)
  const removed = inputs.find(({ id }) => id === connectionId)
  const entityId = removed && entityOf(removed)
  return inputs.filter((input) => input === removed || (entityId && entityOf(input) === entityId)).map(({ id }) => id)
}

/** What mentions it may just have left the prompt, and is back with the same undo then. Other words that were just typed stay. */
export function removeReference(editor: CanvasEditor, windowId: string, { connectionId, nodeId }: StripItem, wasMentioned = false): void {
  if (connectionId !== manualReferenceId(nodeId)) {
    const mergeKey = wasMentioned ? `node:${windowId}:prompt` : `reference:${connectionId}`
    for (const id of listConnectionsOfAsset(editor.documentRef.current, windowId, connectionId)) editor.deleteConnection(id, mergeKey)
    return
  }
  patchNode(editor, windowId, (node) => {
    const uploads = readUploads(node)
    const removed = uploads.find(({ blobHash, id = blobHash }) => id === nodeId)
    const operation = toRecord(node.data.videoOperation)
    return {
      ...uploadsPatch(
        node,
        uploads.filter((upload) => upload !== removed),
      ),
      referenceInputOrder: toTexts(node.data.referenceInputOrder).filter((id) => id !== connectionId),
      ...(removed && operation.sourceBlobHash === removed.blobHash && { videoOperation: { ...operation, sourceBlobHash: '' } }),
    }
  })
}

export function togglePin(editor: CanvasEditor, windowId: string, { connectionId, nodeId, pinned }: StripItem): void {
  patchNode(editor, windowId, ({ data }) => {
    const others = getPinnedReferenceIds(data).filter((id) => id !== connectionId && id !== nodeId)
    const ids = pinned ? others : [...others, connectionId]
    return { pinnedReferenceIds: ids.length > 0 ? ids : undefined }
  })
}
