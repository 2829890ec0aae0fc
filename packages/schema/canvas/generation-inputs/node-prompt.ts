import { stripStyleMentionText } from '../../prompts/mentions/style-mentions'
import { readString, toText } from '../../record-reading'
import type { MediaGenerationState } from '../node-data'

/** The prompt without the styles that it mentions: they travel as text of their own. */
export function stripNodeStyleMentions({ prompt = '', promptMentionReferences = [] }: MediaGenerationState): string {
  const mentions = promptMentionReferences.map((mention) => ({
    id: toText(mention.id),
    label: toText(mention.label),
    kind: readString(mention, 'kind'),
    source: readString(mention, 'source'),
  }))
  return stripStyleMentionText(prompt, mentions)
}
