/*
 * Looks up the anchors of a shot's incoming and outgoing transition among the shared assets of the
 * world and appends them to the references already assembled. An anchor without an asset gives a
 * warning instead, and the other one is still handled. The assembly passed in is not changed.
 */
import type { WorldBundle } from '../records/world'
import type { ShotGenerationContract } from './shots/shot-generation-contract'
import type { AssembledReferences } from './shots/shot-reference-assembly'
import { createReference } from './world-reference-media'

/** Adds the images on which a shot joins its neighbours. They come on top of the limit: without them the join breaks. */
export function appendWorldContinuityReferences(
  assembly: AssembledReferences,
  bundle: Pick<WorldBundle, 'sharedAssets'>,
  contract: ShotGenerationContract | null | undefined,
): AssembledReferences {
  // An independent shot has no neighbours to join, so its assembly goes back as it came.
  if (!contract || contract.dependency === 'independent') return assembly
  const incoming = contract.transition.incoming.anchorId?.trim()
  const outgoing = contract.transition.outgoing.anchorId?.trim()
  const references = [...assembly.references]
  const warnings = new Set(assembly.warnings)
  // The set makes one entry of an anchor that serves both sides, which is then marked 'both'
  // below.
  for (const anchorId of new Set([incoming, outgoing])) {
    // Absent and blank anchor ids end here without a warning.
    if (!anchorId) continue
    // Where several assets carry the same label, the one furthest down the list wins.
    const asset = bundle.sharedAssets.findLast(({ kind, label }) => kind === 'continuity_anchor' && label?.trim() === anchorId)
    if (!asset) {
      warnings.add(`连续性锚点「${anchorId}」尚未生成或未绑定到当前 World。`)
      continue
    }
    const boundary = anchorId === incoming ? 'incoming' : 'outgoing'
    references.push(
      createReference('continuity_anchor', asset.blobHash, {
        entityId: asset.id,
        entityType: 'shared_asset',
        attachmentId: asset.id,
        entityName: anchorId,
        revision: asset.revision,
        required: true,
        label: anchorId,
        continuityBoundary: incoming === outgoing ? 'both' : boundary,
      }),
    )
  }
  return { ...assembly, references, warnings: [...warnings] }
}
