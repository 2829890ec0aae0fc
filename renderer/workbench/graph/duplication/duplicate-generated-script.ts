import { copyJsonValue } from '#interface-rules/canvas/copy-json-value'
import { createShotLinkId } from '#schema/production/shots/shot-link-record'
import { setFields } from '#schema/production/set-fields'
import type {
  GeneratedScript,
  GeneratedScriptAsset,
  GeneratedScriptMentionRef,
  GeneratedScriptShot,
  GeneratedScriptTimelineSegment,
} from '#schema/production/generated-script'

/** Answers a new id that begins with the kind. */
export type IdMaker = (kind: string) => string

/**
 * A storyboard of its own: its characters, scenes, props and shots have new ids, and none of them has a node on the canvas
 * or a record in the production. Whatever names one of them names the copy's.
 */
export function duplicateGeneratedScript(source: GeneratedScript, createId: IdMaker): GeneratedScript {
  const script = copyJsonValue(source)
  const assets = [...script.characters, ...script.scenes, ...script.props]
  const assetIds = new Map(assets.map(({ id }) => [id, createId('script_asset')]))
  const shotIds = new Map(script.shots.flatMap(({ id }) => (id ? [[id, createId('shot')]] : [])))
  const copyShot = createShotCopier(assets, assetIds, createId)
  const copyAssets = (list: readonly GeneratedScriptAsset[]) => list.map((asset) => copyAsset(asset, assetIds.get(asset.id)!))
  const shotIdOf = (id: string) => shotIds.get(id) ?? id
  return setFields({
    ...script,
    characters: copyAssets(script.characters),
    scenes: copyAssets(script.scenes),
    props: copyAssets(script.props),
    shots: script.shots.map((shot, index) => ({ ...copyShot(shot), id: shotIds.get(shot.id) ?? createId('shot'), index: index + 1 })),
    editorialShots: script.editorialShots?.map(copyShot),
    shotLinks: script.shotLinks?.map((link) => {
      const [fromShotId, toShotId] = [shotIdOf(link.fromShotId), shotIdOf(link.toShotId)]
      return { ...link, id: createShotLinkId(fromShotId, toShotId), fromShotId, toShotId }
    }),
  })
}

function copyAsset(asset: GeneratedScriptAsset, id: string): GeneratedScriptAsset {
  const {
    imageWindowId: _imageWindowId,
    worldAssetWindowId: _worldAssetWindowId,
    draftAssetId: _draftAssetId,
    draftWorldId: _draftWorldId,
    generationError: _generationError,
    promotedAssetId: _promotedAssetId,
    ...copy
  } = asset
  return { ...copy, id, generationStatus: 'idle' }
}

function createShotCopier(
  assets: readonly GeneratedScriptAsset[],
  assetIds: ReadonlyMap<string, string>,
  createId: IdMaker,
): (shot: GeneratedScriptShot) => GeneratedScriptShot {
  const automaticWindowIds = new Set(assets.flatMap(({ imageWindowId, worldAssetWindowId }) => [imageWindowId, worldAssetWindowId]))
  const mentionIds = new Map<string, string>()

  const copyAssetIds = (ids: readonly string[]) => ids.flatMap((id) => assetIds.get(id) ?? [])

  function copyMention({ windowId, scriptAssetId, ...mention }: GeneratedScriptMentionRef): GeneratedScriptMentionRef {
    const id = mentionIds.get(mention.id) ?? createId('mention')
    mentionIds.set(mention.id, id)
    const newAssetId = scriptAssetId && assetIds.get(scriptAssetId)
    return {
      ...mention,
      id,
      ...(newAssetId && { scriptAssetId: newAssetId }),
      ...(windowId && !automaticWindowIds.has(windowId) && { windowId }),
    }
  }

  const copySegment = (segment: GeneratedScriptTimelineSegment): GeneratedScriptTimelineSegment =>
    segment.referencedAssetIds ? { ...segment, referencedAssetIds: copyAssetIds(segment.referencedAssetIds) } : segment

  return ({ productionShotId: _productionShotId, filmedReferences: _filmedReferences, ...shot }) => {
    const { finalPromptPrevious: previous } = shot
    return setFields({
      ...shot,
      referencedAssetIds: copyAssetIds(shot.referencedAssetIds),
      mentionRefs: shot.mentionRefs?.map(copyMention),
      finalPromptMentionRefs: shot.finalPromptMentionRefs?.map(copyMention),
      finalPromptPrevious:
        previous && setFields({ ...previous, finalPromptMentionRefs: previous.finalPromptMentionRefs?.map(copyMention) }),
      timelineSegments: shot.timelineSegments?.map(copySegment),
    })
  }
}
