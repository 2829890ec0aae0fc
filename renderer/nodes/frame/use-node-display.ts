import { useMemo } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { isGenerationRunning } from '#schema/canvas/generation-state/index'
import { isOutdatedVideo } from '#schema/canvas/video-order/outdated-video'
import { lookUpWorldAsset } from '#schema/canvas/world-assets/canonical-data'
import { findOutdatedPicture, type OutdatedPicture } from '#schema/canvas/world-assets/outdated-pictures'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import { type JsonRecord, readRecord } from '#schema/record-reading'
import { currentStyleOf } from '#schema/worlds/style-snapshot'
import { buildWorldAssetDisplayGenerationMap } from '../../library/worlds/display-generations'
import { useEditorState } from '../../workbench/editor/editor-context'
import type { EditorState } from '../../workbench/editor/editor-state'
import { getWorldAssetIdentity } from '#interface-rules/canvas/world-asset-names'

/** What a card shows besides the node's stored data. */
export interface NodeDisplay {
  /** What the world says now: undo and paste bring back nodes as they once were. */
  canonicalWorldAsset?: JsonRecord | undefined
  /** Takes the place of the stored generation. */
  displayImageGeneration?: JsonRecord | undefined
  outdatedPicture?: OutdatedPicture | undefined
  /** The node's video would turn out another one now. */
  videoOutdated?: boolean | undefined
}

/** All nodes of one asset show its latest generation, wherever it runs. */
export function useNodeDisplay(): (window: CanvasWindow, isDetailed?: boolean) => NodeDisplay | undefined {
  const bundle = useEditorState((state) => state.activeWorld)
  const document = useEditorState(({ document: { windows, connections } }) => ({ windows, connections }))
  const world = bundle?.world
  const generations = useWorldAssetGenerations()
  const style = useMemo(() => {
    // As generations take it, since that is what an image records.
    const { profile } = resolveWorldStyleProfile(world?.style)
    return profile && currentStyleOf(profile)
  }, [world])
  return (window, isDetailed = true) => {
    const { type, data } = window
    if (type === 'video-generation') return { videoOutdated: isDetailed && isOutdatedVideo(window, { document, world: bundle }) }
    if (type !== 'world-asset') return undefined
    return {
      canonicalWorldAsset: bundle ? lookUpWorldAsset(data, bundle) : undefined,
      displayImageGeneration: generations.get(getWorldAssetIdentity(data) ?? ''),
      outdatedPicture:
        data.worldId === world?.id
          ? findOutdatedPicture({ entityId: data.entityId, generationSource: readRecord(data, 'generationSource') }, style, bundle)
          : undefined,
    }
  }
}

/** The latest generation of each asset, by its identity. */
export function useWorldAssetGenerations(): Map<string, JsonRecord> {
  const bundle = useEditorState((state) => state.activeWorld)
  const stored = useEditorState(selectStoredGenerations)
  const assets = useEditorState(selectGeneratingAssets)
  return useMemo(() => buildWorldAssetDisplayGenerationMap(assets, bundle, stored), [assets, bundle, stored])
}

/** The same for an action. */
export function readWorldAssetGenerations(state: EditorState): Map<string, JsonRecord> {
  return buildWorldAssetDisplayGenerationMap(selectGeneratingAssets(state), state.activeWorld, selectStoredGenerations(state))
}

/** What a card shows. It is never written back. */
export function useDisplayData(window: CanvasWindow, display: NodeDisplay = {}): JsonRecord {
  const { canonicalWorldAsset, displayImageGeneration, outdatedPicture, videoOutdated } = display
  const { data } = window
  return useMemo(() => {
    if (videoOutdated) return { ...data, videoOutdated }
    if (!canonicalWorldAsset && !displayImageGeneration && !outdatedPicture) return data
    return {
      ...data,
      ...canonicalWorldAsset,
      imageGeneration: displayImageGeneration ?? data.imageGeneration,
      outdatedPicture,
    }
  }, [data, canonicalWorldAsset, displayImageGeneration, outdatedPicture, videoOutdated])
}

const selectGeneratingAssets = ({ document }: EditorState) =>
  document.windows.filter(({ type, data }) => type === 'world-asset' && data.imageGeneration).map(({ data }) => data)

/** The run of a node that was deleted here never reports its end, and would hide the asset's picture for good. */
const selectStoredGenerations = ({ worldAssetGenerationStates, project, document }: EditorState) =>
  worldAssetGenerationStates.filter(({ state, sourceProjectId, sourceWindowId }) => {
    const runsOnThisCanvas = isGenerationRunning(state) && sourceProjectId === project.id && sourceWindowId
    return !runsOnThisCanvas || indexWindows(document.windows).has(sourceWindowId)
  })
