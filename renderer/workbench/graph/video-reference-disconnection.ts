import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { setFields } from '#schema/production/set-fields'
import { buildTextMentionSegments } from '#schema/prompts/mentions/asset-mentions'
import { type JsonRecord, toList, toRecord, toText, toTexts } from '#schema/record-reading'

/** What changes in the data of a video when another video no longer feeds it: its prompt stops mentioning it, too. */
export function videoReferenceDisconnectionPatch(data: JsonRecord, source: CanvasWindow, connectionId: string): JsonRecord {
  const references = toList(data.promptMentionReferences).map(toRecord)
  const belongsToSource = ({ id, windowId }: JsonRecord) => windowId === source.id || id === connectionId || id === source.id
  const own = references.filter(belongsToSource)
  const others = references.filter((reference) => !belongsToSource(reference))

  const labels = new Set(references.map(({ label }) => toText(label)))
  const shared = new Set(others.map(({ label }) => toText(label)))
  const stripped = new Set(own.map(({ label }) => toText(label)).filter((label) => !shared.has(label)))
  const title = source.title.trim()
  if (own.length === 0 && !labels.has(title)) stripped.add(title)

  const without = (key: string) =>
    Array.isArray(data[key]) ? toTexts(data[key]).filter((id) => id !== source.id && id !== connectionId) : undefined
  return {
    prompt: stripMentions(typeof data.prompt === 'string' ? data.prompt : '', stripped, [...labels, ...stripped]),
    promptMentionReferences: others,
    ...setFields({
      promptMentionReferenceWindowIds: without('promptMentionReferenceWindowIds'),
      promptMentionAutoReferenceWindowIds: without('promptMentionAutoReferenceWindowIds'),
      referenceInputOrder: without('referenceInputOrder'),
      pinnedReferenceIds: without('pinnedReferenceIds'),
    }),
    assembledReferences: undefined,
  }
}

/**
 * As the editor reads them: a mention that stayed would connect the video again with the next key. All labels are looked
 * for, so that "@Harbour at night" isn't taken for a mention of "Harbour".
 */
function stripMentions(prompt: string, stripped: ReadonlySet<string>, labels: readonly string[]): string {
  const options = labels.map((label) => ({ label }))
  let end = 0
  const kept = buildTextMentionSegments(prompt.replaceAll('＠', '@'), options).map((segment) => {
    const start = end
    end += segment.text.length
    return segment.type === 'mention' && stripped.has(segment.option.label) ? '' : prompt.slice(start, end)
  })
  return kept.join('')
}
