import type { OverwrittenText } from '#bridge/local-store/worlds'
import type { Outsider } from '#schema/canvas/replaced-work/index'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import type { ArrivingWorldBundle, WorldBundle } from '#schema/records/world'
import { withCharacterGendersAndVoices } from '#schema/worlds/character-voices'
import { settleWorldBundle } from '#schema/worlds/settle-world-bundle'
import { listOverwrittenTexts } from '#schema/worlds/overwritten-texts'
import type { StoreCore } from '../store-core'
import { addUntoldReplacements } from '../untold-replacements'
import { announceWorldChange, bindArrivedBlobs, findOwnVoiceSample, type WorldBlob } from './world-writes'

/**
 * Stores a world that arrives as a whole, in the given workspace when there is none of that id. What it names of media must
 * have been stored before, or must be checked by the caller: other blobs stay out of the account's reach.
 */
export function storeWorldBundle(core: StoreCore, bundle: ArrivingWorldBundle, workspaceId?: string, by?: Outsider): WorldBundle {
  return core.write(() => {
    const { worlds } = core.repositories
    const settled = settleWorldBundle(bundle, worlds.getWorld(bundle.world.id))
    const stored = replaceWorldUnderRuns(core, withCharacterGendersAndVoices(settled), workspaceId, by).bundle
    bindArrivedBlobs(core, stored.world.id, listBundleBlobs(stored))
    announceWorldChange(core, stored.world.id)
    return stored
  })
}

/**
 * Replaces a world whose assets may be generating here. Their states stay: without them, a picture that is paid for would
 * not be found again after a restart, and its asset would offer to buy another. Returns them, too. Where it arrives `by` somebody else, the
 * user hears of texts that were replaced.
 */
export function replaceWorldUnderRuns(core: StoreCore, arriving: ArrivingWorldBundle, workspaceId?: string, by?: Outsider) {
  const { worlds, worldAssetGenerationStates: states } = core.repositories
  const known = states.list(arriving.world.id)
  const before = by && worlds.getWorld(arriving.world.id)
  const bundle = worlds.replaceWorldBundle(arriving, workspaceId)
  if (before) {
    const found = listOverwrittenTexts(before, bundle).map((text): OverwrittenText => ({ ...text, by }))
    addUntoldReplacements(core, bundle.world.id, found)
  }
  const assetIds = new Set([...bundle.characters, ...bundle.scenes, ...bundle.props].map(({ id }) => id))
  const runs = known.filter(({ entityId, state }) => assetIds.has(entityId) && isUnfinished(state))
  for (const run of runs) states.restore(run)
  return { bundle, runs }
}

/** Also a failed one whose image has been made, and is attached at the next start. */
function isUnfinished({ status, assetEditorResult }: JsonRecord): boolean {
  return status === 'queued' || status === 'generating' || (status === 'failed' && isRecord(assetEditorResult))
}

function listBundleBlobs(bundle: WorldBundle): WorldBlob[] {
  const attachments = [...bundle.characterAssets, ...bundle.sceneAssets, ...bundle.propAssets, ...bundle.sharedAssets]
  const reference = (type: WorldBlob['type'], blobHash: string | null | undefined, { id, createdAt }: { id: string; createdAt: string }) =>
    blobHash ? [{ blobHash, type, referenceId: id, createdAt }] : []
  return [
    ...attachments.flatMap((attachment) => reference('world_asset', attachment.blobHash, attachment)),
    ...bundle.assetImageVersions.flatMap((version) => reference('world_asset_history', version.blobHash, version)),
    ...bundle.characters.flatMap((character) => [
      ...reference('world_asset', character.primarySheetBlobHash, character),
      ...reference('character_voice', findOwnVoiceSample(character.voiceProfile), character),
    ]),
  ]
}
