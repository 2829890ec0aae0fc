import { useMemo } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { resolveWorldStyleProfile } from '#schema/production/world-style-resolution'
import { isRecord, type JsonRecord, readRecord } from '#schema/record-reading'
import { compareGenerationStateOrder } from '#schema/records/generation-state-order'
import { currentStyleOf, isWorldAssetGenerationStyleStale } from '#schema/worlds/style-snapshot'
import { useEditorState } from '../../workbench/editor/editor-context'
import type { EditorState } from '../../workbench/editor/editor-state'
import { getWorldAssetIdentity } from '#schema/canvas/world-asset-names'

/** What the card of a world asset shows besides its stored data. */
export interface WorldAssetDisplay {
  /** Takes the place of the stored generation. */
  displayImageGeneration?: JsonRecord | undefined
  /** The picture was made in a style that the world no longer has. */
  worldAssetStyleStale?: boolean | undefined
}

/** All nodes of one asset show its latest generation, whichever of them runs it. */
export function useWorldAssetDisplay(): (window: CanvasWindow) => WorldAssetDisplay | undefined {
  const world = useEditorState((state) => state.activeWorld?.world)
  const assets = useEditorState(selectGeneratingAssets)
  const generations = useMemo(() => mapLatestGenerations(assets), [assets])
  const style = useMemo(() => {
    // As generations take it, since that is what an image records.
    const { profile } = resolveWorldStyleProfile(world?.style)
    return profile && currentStyleOf(profile)
  }, [world])
  return ({ type, data }) =>
    type === 'world-asset'
      ? {
          displayImageGeneration: generations.get(getWorldAssetIdentity(data) ?? ''),
          worldAssetStyleStale: data.worldId === world?.id && isWorldAssetGenerationStyleStale(readRecord(data, 'generationSource'), style),
        }
      : undefined
}

/** What a card shows. It is never written back. */
export function useDisplayData(window: CanvasWindow, { displayImageGeneration, worldAssetStyleStale }: WorldAssetDisplay = {}): JsonRecord {
  const { data } = window
  return useMemo(() => {
    if (!displayImageGeneration && !worldAssetStyleStale) return data
    return { ...data, imageGeneration: displayImageGeneration ?? data.imageGeneration, styleStale: worldAssetStyleStale }
  }, [data, displayImageGeneration, worldAssetStyleStale])
}

const selectGeneratingAssets = ({ document }: EditorState) =>
  document.windows.filter(({ type, data }) => type === 'world-asset' && data.imageGeneration).map(({ data }) => data)

function mapLatestGenerations(assets: readonly JsonRecord[]): Map<string, JsonRecord> {
  const latest = new Map<string, JsonRecord>()
  for (const asset of assets) {
    const [identity, generation] = [getWorldAssetIdentity(asset), asset.imageGeneration]
    if (!identity || !isRecord(generation)) continue
    const known = latest.get(identity)
    if (!known || compareGenerationStateOrder(generation, known) >= 0) latest.set(identity, generation)
  }
  return latest
}
