/*
 * Pure rules for the text of a prompt and for the fields that must change together with it. They
 * return new text or a patch and write nothing themselves, so callers decide when to store the
 * result.
 */
import type { NodeReferenceItem } from '#schema/canvas/generation-inputs/index'
import type { VideoGenerationData } from '#schema/canvas/node-data'
import {
  type AssetMentionOption,
  type AssetMentionSnapshot,
  createSnapshotFromPlainText,
  isStyleMentionOption,
} from '#schema/prompts/mentions/asset-mentions'
import { stripStyleMentionText } from '#schema/prompts/mentions/style-mentions'

const LEGACY_HEADING = /^\s*@?\[(?:USER IMAGE REQUEST|ASSET SUBJECT FACTS)\s*[—-]\s*SOLE HIGHEST PRIORITY\]\s*/

/**
 * The keys are present with the value undefined, so spreading this into a patch overrides earlier
 * values; leaving the keys out would not.
 */
export const NO_POLISH_DRAFT = {
  promptOptimizationCandidate: undefined,
  promptBeforeOptimization: undefined,
  promptBeforeOptimizationSource: undefined,
} satisfies VideoGenerationData

export const NO_POLISH = {
  ...NO_POLISH_DRAFT,
  promptOptimizedAt: undefined,
  promptOptimizationProvider: undefined,
  promptOptimizationModel: undefined,
} satisfies VideoGenerationData

/** Older prompts begin with a heading of the composed prompt where they meant to mention a connected image. */
export function repairLegacyInternalImageMention(
  prompt: string,
  options: readonly AssetMentionOption[],
  references: readonly Pick<NodeReferenceItem, 'nodeId'>[],
): string {
  if (!LEGACY_HEADING.test(prompt)) return prompt
  const rest = prompt.replace(LEGACY_HEADING, '')
  const image = options.find(({ source, windowId }) => source === 'image_node' && references.some(({ nodeId }) => nodeId === windowId))
  if (!image || rest.includes(`@${image.label}`)) return rest
  return rest ? `@${image.label} ${rest}` : `@${image.label}`
}

/** A prompt has one style: the one that it mentions last. */
export function keepLastStyle(prompt: AssetMentionSnapshot, options: readonly AssetMentionOption[]): AssetMentionSnapshot {
  const styles = prompt.references.filter(isStyleMentionOption)
  const text = styles.length > 1 ? stripStyleMentionText(prompt.text, prompt.references, styles.at(-1)?.id) : prompt.text
  // An unchanged prompt comes back as the same object; changed text needs a new snapshot, because
  // the old references still list the removed styles.
  return text === prompt.text ? prompt : createSnapshotFromPlainText(text, options)
}

/** A polish that waits for its review outlasts the edit. */
export function createPromptPatch({ type, data }: { type: string; data: VideoGenerationData }, prompt: string): VideoGenerationData {
  if (type !== 'video-generation') return { prompt }
  return { prompt, promptSource: 'user', ...(!data.promptOptimizationCandidate && NO_POLISH) }
}
