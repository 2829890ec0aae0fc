import type { OverwrittenText } from '#bridge/local-store/worlds'
import type { Outsider } from '#schema/canvas/replaced-work/index'
import { isRecord, toList } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import { listOverwrittenTexts } from '#schema/worlds/overwritten-texts'
import type { StoreCore } from '../store-core'

const SETTING = 'worlds.overwritten_texts.v1'
const MOST_KEPT = 200

/** What others have written over in a world waits here until its user has heard of it. */
export function noteOverwrittenTexts(
  { repositories: { settings } }: StoreCore,
  before: WorldBundle,
  after: WorldBundle,
  by: Outsider,
): void {
  const found = listOverwrittenTexts(before, after).map((text) => ({ ...text, by }))
  if (found.length === 0) return
  const isReplaced = ({ entityId }: OverwrittenText) => found.some((text) => text.entityId === entityId)
  settings.setJson(SETTING, [...readWaiting(settings).filter((text) => !isReplaced(text)), ...found].slice(-MOST_KEPT))
}

/** Answers each only once. */
export function takeOverwrittenTexts(core: StoreCore, worldId: string): OverwrittenText[] {
  const { settings } = core.repositories
  const waiting = readWaiting(settings)
  const own = waiting.filter((text) => text.worldId === worldId)
  if (own.length > 0)
    settings.setJson(
      SETTING,
      waiting.filter((text) => text.worldId !== worldId),
    )
  return own
}

const readWaiting = (settings: StoreCore['repositories']['settings']) =>
  toList(settings.getJson(SETTING)).filter(isRecord) as unknown as OverwrittenText[]
