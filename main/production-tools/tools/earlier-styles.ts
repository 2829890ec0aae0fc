import { listWorldEntities, resolveWorldAssetCanonicalData } from '#schema/canvas/world-assets/canonical-data'
import { findOutdatedPicture } from '#schema/canvas/world-assets/outdated-pictures'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS, type WorldBundle, type WorldRecord } from '#schema/records/world'
import { currentStyleOf } from '#schema/worlds/style-snapshot'
import type { LocalStore } from '../../store'

const keyOf = (worldId: string) => `agentStyleChanges:${worldId}`
const MOST_KEPT = 20

/** Of a World whose style an agent changes. Pictures that came from elsewhere don't tell in which one they were made. */
export function noteFormerStyle(store: LocalStore, { id, style }: WorldRecord): void {
  const { settings } = store.repositories
  const changes = [...toList(settings.getJson(keyOf(id))), { style: tellStyle(style), changedAt: new Date().toISOString() }]
  settings.setJson(keyOf(id), changes.slice(-MOST_KEPT))
}

/** The assets whose pictures the window marks as drawn in another style, and those whose pictures are from before the present one. */
export function listAssetsInOtherStyle(store: LocalStore, world: WorldBundle): (CharacterRecord | SceneRecord)[] {
  const { style } = world.world
  const { profile } = resolveWorldStyleProfile(style)
  const changes = toList(store.repositories.settings.getJson(keyOf(world.world.id))).map(toRecord)
  const isFromOtherStyle = (madeAt: string) => {
    const next = changes.find(({ changedAt }) => toText(changedAt) > madeAt)
    return next !== undefined && next.style !== tellStyle(style)
  }
  return WORLD_ASSET_KINDS.flatMap((entityType) =>
    listWorldEntities(world, entityType).filter(({ id: entityId }) => {
      const shown = resolveWorldAssetCanonicalData({ entityType, entityId }, world)
      if (!shown?.previewBlobHash) return false
      const source = toRecord(shown.generationSource)
      if (tellsStyle(source))
        return findOutdatedPicture({ entityId, generationSource: source }, profile && currentStyleOf(profile), world) === 'staleStyle'
      const picture = world[`${entityType}Assets`].find(({ id }) => id === shown.attachmentId)
      return isFromOtherStyle(picture?.createdAt ?? '')
    }),
  )
}

const tellsStyle = ({ worldStyleSnapshot, styleSelectionMode }: JsonRecord) =>
  isRecord(worldStyleSnapshot) || styleSelectionMode === 'asset_override'

function tellStyle(style: unknown): string {
  const { stylePrompt, negativePrompt } = resolveWorldStyleProfile(style).profile ?? {}
  return JSON.stringify([stylePrompt, negativePrompt].map(toText))
}
