import type { CanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { indexWindows } from '#schema/canvas/canvas-index'
import { asNode, type ScriptData } from '#schema/canvas/node-data'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { WorldBundle } from '#schema/records/world'
import { createScriptAssetProvenance, type ScriptAssetSource } from '#interface-rules/materialization/script-asset'
import { applyPreparedScriptAssetsToCanvas } from '#interface-rules/script-assets/apply-prepared-assets'
import { removeScriptAssets } from '#interface-rules/script-assets/asset-edits'
import type { FormatAssetGroupTitle } from '#interface-rules/script-assets/canvas-sync'
import { prepareScriptAssetIdentitiesInWorld } from '#interface-rules/script-assets/prepare-identities'
import { getAllScriptAssets } from '#interface-rules/script-state/index'
import { storeWorldAsset } from '../../asset-editor/materialization'
import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { queryClient } from '../../library/query-cache'
import { getStoredWorld } from '../../library/worlds/stored-worlds'
import { worldQueryKeys } from '../../library/worlds/world-query-keys'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'

export const assetGroupTitles =
  (t: Translate): FormatAssetGroupTitle =>
  (kind, count) =>
    interpolateMessage(t(`canvas.groups.scriptAssets.${kind}`), { count })

/** As it is now; nothing once the user has left the project. */
export function readScriptData(editor: CanvasEditor, windowId: string): ScriptData | undefined {
  return editor.isOpen() ? asNode(indexWindows(editor.documentRef.current.windows).get(windowId), 'script')?.data : undefined
}

export async function requireWorld(worldId: string): Promise<WorldBundle> {
  const bundle = await getStoredWorld(worldId)
  if (!bundle) throw new Error('The bound World is unavailable.')
  return bundle
}

/** Gives every asset of a script its entity and its node. Answers the script as it was saved; rejects when the world takes none. */
export async function prepareScriptAssetsOnCanvas(
  editor: CanvasEditor,
  scriptWindowId: string,
  worldId: string,
  source: ScriptAssetSource,
): Promise<GeneratedScript | undefined> {
  const worldBundle = await requireWorld(worldId)
  const script = readScriptData(editor, scriptWindowId)?.script
  if (!script) return undefined
  const prepared = await prepareScriptAssetIdentitiesInWorld({
    ...{ script, worldBundle, materializeGeneratedWorldAsset: storeWorldAsset },
    generationSource: (asset) => createScriptAssetProvenance(source, scriptWindowId, asset),
  })
  return savePreparedAssets(editor, scriptWindowId, prepared.script, prepared.worldBundle)
}

export function savePreparedAssets(
  editor: CanvasEditor,
  scriptWindowId: string,
  preparedScript: GeneratedScript,
  worldBundle: WorldBundle,
  commit?: CanvasHistoryCommit,
) {
  if (!editor.isOpen()) return undefined
  const { document, script } = applyPreparedScriptAssetsToCanvas({
    ...{ document: editor.documentRef.current, scriptWindowId, preparedScript, worldBundle },
    formatGroupTitle: assetGroupTitles(editor.get().t),
  })
  return script && editor.saveDocument(document, commit) ? script : undefined
}

/** Where the other assets of the script have their nodes, one that has just got its entity gets its own, too. */
export function placeLinkedAsset(editor: CanvasEditor, scriptWindowId: string, assetId: string, commit: CanvasHistoryCommit): void {
  const script = readScriptData(editor, scriptWindowId)?.script
  // The cache has the new entity a moment before the editor's own World.
  const world = queryClient.getQueryData<WorldBundle | null>(worldQueryKeys.detail(editor.get().project.activeWorldId ?? ''))
  if (!script || !world) return
  const windows = indexWindows(editor.documentRef.current.windows)
  const others = getAllScriptAssets(script).filter(({ id }) => id !== assetId)
  if (!others.some(({ worldAssetWindowId }) => windows.has(worldAssetWindowId ?? ''))) return
  const alone = removeScriptAssets(script, new Set(others.map(({ id }) => id)))
  savePreparedAssets(editor, scriptWindowId, alone, world, commit)
}
