import { Mountain, Package, UserRound } from 'lucide-react'
import type { WorldAssetKind } from '#schema/records/world'

export const ASSET_KIND_ICONS = { character: UserRound, scene: Mountain, prop: Package } satisfies Record<WorldAssetKind, unknown>

/** What follows "worlds." in the keys of a kind's texts. */
export function assetNamespace(kind: WorldAssetKind): `${WorldAssetKind}s` {
  return `${kind}s`
}
