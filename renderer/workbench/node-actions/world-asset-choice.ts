import { getCanvasWindowMentionText, returnMentions } from '#schema/canvas/generation-inputs/index'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'
import { appendMissingPromptMentions, worldAssetMentionReference } from '#interface-rules/canvas/world-asset-mentions'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import type { AssetMentionReference } from '#schema/prompts/mentions/asset-mentions'
import { isRecord, type JsonRecord, toList } from '#schema/record-reading'
import { createFeatureState } from '../features/feature-state'
import { perEditor } from '../features/per-editor'
import { worldAccessSlot } from '../features/workbench-slots'
import { syncPromptMentionReferenceConnections } from '../graph/prompt-mention-connections'

export type ReferenceMediaCounts = Record<'total' | 'image' | 'video' | 'audio', number>

/** The node that is to get the selected assets as references, and how many more its model takes. */
export interface ReferenceSelectionContext {
  targetWindowId: string
  modelLabel: string
  existingCounts: ReferenceMediaCounts
  /** Null sets no bound. */
  limits: Record<keyof ReferenceMediaCounts, number | null>
  speakingCharacterIds: readonly string[]
}

/** What the assets that are being chosen in the world's dialog are for. Without it they become loose nodes. */
export const worldAssetChoice = createFeatureState<{ connectToWindowId?: string; references?: ReferenceSelectionContext } | null>(null)

export const worldAssetChoiceActions = perEditor((editor) => {
  function open(choice: ReturnType<typeof worldAssetChoice.get>) {
    worldAccessSlot.of(editor)?.openWorldAssets()
    worldAssetChoice.set(editor, choice)
  }

  /** False when the node is gone or takes no changes. */
  function mentionAssets(windowId: string, assets: readonly JsonRecord[]): boolean {
    const document = editor.documentRef.current
    const { windows } = document
    const { type, data } = indexWindows(windows).get(windowId) ?? {}
    if (!data) return false
    const known = toList(data.promptMentionReferences).filter(isRecord) as AssetMentionReference[]
    const chosen = assets.flatMap((asset) => worldAssetMentionReference(asset) ?? [])
    const named = windows.flatMap((window) => getCanvasWindowMentionText(window) ?? []).map((text) => ({ label: text.slice(1) }))
    let returned: VideoGenerationData = {}
    const added = chosen.filter(({ entityId = '' }) => {
      const words = returnMentions({ ...data, ...returned }, entityId, document)
      returned = { ...returned, ...words }
      return words.prompt === undefined
    })
    const written = returned.prompt ?? (typeof data.prompt === 'string' ? data.prompt : '')
    const prompt = appendMissingPromptMentions(written, added, named)
    const mergeKey = `node:${windowId}:chosen-assets`
    const patch = { ...returned, prompt, ...(type === 'video-generation' && prompt !== written && { promptSource: 'user' }) }
    if (!editor.updateWindowData(windowId, patch, recordedCanvasHistoryCommit('node.data', { mergeKey }))) return false
    const merged = new Map([...known, ...chosen].map((reference) => [mentionReferenceIdentity(reference), reference]))
    syncPromptMentionReferenceConnections(editor, windowId, [...merged.values()], mergeKey)
    return true
  }

  return {
    chooseReferences: (references: ReferenceSelectionContext) => open({ references }),
    chooseInputs: (connectToWindowId: string) => open({ connectToWindowId }),
    applyWorldAssetsFromDialog(this: void, assets: readonly JsonRecord[]) {
      const { connectToWindowId, references } = worldAssetChoice.get(editor) ?? {}
      if (!references) editor.createWorldAssetWindows(assets, undefined, connectToWindowId)
      else if (mentionAssets(references.targetWindowId, assets)) worldAccessSlot.of(editor)?.closeWorldAssets()
    },
  }
})

/** An asset is the same whether it was mentioned through its node or through its world. */
const mentionReferenceIdentity = ({ id, kind, worldId, entityId }: AssetMentionReference) =>
  worldId && entityId ? `${worldId}:${kind}:${entityId}` : id
