import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import type { WorldAssetKind, WorldBundle } from '#schema/records/world'

/** Two names are the same when these forms are equal. */
export const normalizeReferenceName = (name: string | null | undefined): string => (name ?? '').normalize('NFKC').trim().toLowerCase()

export function getScriptAssetIdentityNames({ proposedName, name }: GeneratedScriptAsset): string[] {
  return [...new Set([proposedName, name].map(normalizeReferenceName))].filter(Boolean)
}

export function getWorldEntitiesByScriptAssetKind(bundle: WorldBundle, kind: WorldAssetKind): readonly { id: string; name: string }[] {
  return { character: bundle.characters, scene: bundle.scenes, prop: bundle.props }[kind]
}

export function worldEntityExists(bundle: WorldBundle, kind: WorldAssetKind, entityId: string | undefined): entityId is string {
  return getWorldEntitiesByScriptAssetKind(bundle, kind).some(({ id }) => id === entityId)
}
