import { parseWorldStyle, serializeWorldStyle } from '../production/styles/world-style'
import { readString, toList, toRecord } from '../record-reading'
import type { ArrivingWorldBundle } from '../records/world'

/** The world with those styles, too, that only the other has. Its own default stays. */
export function withStylesOf<Bundle extends ArrivingWorldBundle>(
  settled: Bundle,
  { world, sharedAssets }: Pick<ArrivingWorldBundle, 'world' | 'sharedAssets'>,
): Bundle {
  const own = parseWorldStyle(settled.world.style)
  const [ownIds, ownAssetIds] = [own.profiles, settled.sharedAssets].map((items) => new Set(items.map(({ id }) => id)))
  // A world that never had a style of its own is read as if it had the usual one.
  const stored = new Set(toList(toRecord(world.style).profiles).map((profile) => readString(profile, 'id')))
  const added = parseWorldStyle(world.style).profiles.filter(({ id }) => stored.has(id) && !ownIds!.has(id))
  if (added.length === 0) return settled
  const isOfAdded = ({ styleProfileId }: { styleProfileId?: string | null }) => added.some(({ id }) => id === styleProfileId)
  return {
    ...settled,
    world: { ...settled.world, style: serializeWorldStyle({ ...own, profiles: [...own.profiles, ...added] }) },
    sharedAssets: [...settled.sharedAssets, ...sharedAssets.filter((asset) => isOfAdded(asset) && !ownAssetIds!.has(asset.id))],
  }
}
