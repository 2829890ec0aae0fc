import type { AssistantInputManifest } from '#schema/records/assistant-inputs'
import { fingerprint } from '../../db'
import { MAX_MEDIA_PARTS, mediaCount } from './media-count'

const MAX_MANIFESTS = 2

/** What a model that takes up a restored conversation is shown again: the current input, and of the latest ones what fits. */
export function recoverAssistantInputs(
  earlier: readonly (AssistantInputManifest | undefined)[],
  current?: AssistantInputManifest,
): { snapshot?: AssistantInputManifest; omitted: number } {
  const chosen = current ? [current] : []
  const seen = new Set(chosen.map((manifest) => fingerprint(manifest)))
  let omitted = 0
  for (const manifest of earlier.toReversed()) {
    if (!manifest || seen.has(fingerprint(manifest))) continue
    seen.add(fingerprint(manifest))
    const parts = [manifest, ...chosen].reduce((sum, one) => sum + mediaCount(one), 0)
    if (chosen.length < MAX_MANIFESTS && parts <= MAX_MEDIA_PARTS) chosen.unshift(manifest)
    else omitted++
  }
  if (chosen.length === 0) return { omitted }
  const [attachments, mentions] = [chosen.flatMap((one) => one.attachments), chosen.flatMap((one) => one.mentions)]
  return {
    snapshot: {
      attachments: distinct(attachments, ({ id, blobHash, range }) => [id, blobHash, range?.start, range?.end]),
      mentions: distinct(mentions, ({ id, revision }) => [id, revision]),
    },
    omitted,
  }
}

/** A later copy takes the place of an earlier one. */
function distinct<Item>(items: Item[], identify: (item: Item) => unknown[]): Item[] {
  return [...new Map(items.map((item) => [JSON.stringify(identify(item)), item])).values()]
}
