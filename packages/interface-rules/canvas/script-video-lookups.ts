import type { ReferencePolicy, RevisionRef } from '#schema/production/reference-policy'
import { setFields } from '#schema/production/set-fields'
import type { WorldBundle } from '#schema/records/world'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { asNode, type CanvasNode } from '#schema/canvas/node-data'
import { preserveReferencePolicyMetadata } from '#schema/canvas/sync-world-asset-references'

/** Pins every reference that has no revision yet to the one that its entity has now. */
export function rebaseShotReferencePolicyToWorld<Policy extends ReferencePolicy>(
  policy: Policy,
  bundle: WorldBundle | null | undefined,
): Policy {
  if (!bundle) return policy
  const pin = (ref: RevisionRef, entities: readonly { id: string; revision: number }[]): RevisionRef => {
    const revision = ref.revision ?? entities.find(({ id }) => id === ref.id)?.revision
    return revision === undefined ? ref : { ...ref, revision }
  }
  return setFields<Policy>({
    ...policy,
    characterRefs: policy.characterRefs.map((ref) => pin(ref, bundle.characters)),
    sceneRef: policy.sceneRef && pin(policy.sceneRef, bundle.scenes),
    propRefs: policy.propRefs.map((ref) => pin(ref, bundle.props)),
    voiceProfileRef: policy.voiceProfileRef && pin(policy.voiceProfileRef, bundle.characters),
  })
}

/** What a policy chooses besides entities: style, guide board and voice. */
export function preserveShotReferencePolicyMetadata(policy: ReferencePolicy | null | undefined): ReferencePolicy | undefined {
  return policy ? preserveReferencePolicyMetadata({ characterRefs: [], propRefs: [] }, policy) : undefined
}

/** A script's video nodes by the ids of their shots. Of two for one shot, the later counts. */
export function indexExistingScriptVideoWindows(
  windows: readonly CanvasWindow[],
  scriptWindowId: string,
): Map<string, CanvasNode<'video-generation'>> {
  const videos = new Map<string, CanvasNode<'video-generation'>>()
  for (const window of windows) {
    const video = asNode(window, 'video-generation')
    if (video?.data.sourceScriptWindowId === scriptWindowId && video.data.sourceScriptShotId)
      videos.set(video.data.sourceScriptShotId, video)
  }
  return videos
}
