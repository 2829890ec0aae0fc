import { isEqual } from '../is-equal'
import { type AssetMentionReference, buildTextMentionSegments, MENTION_TRIGGER } from '../prompts/mentions/asset-mentions'
import { isInsideWord, normalizeMentionText } from '../prompts/mentions/asset-name-search'
import { isRecord, type JsonRecord, toList, toRecord } from '../record-reading'
import type { CanvasWindow } from './canvas-document'

type Named = Pick<AssetMentionReference, 'id' | 'label'>
type Mention = Named & Pick<AssetMentionReference, 'source' | 'windowId'>

const PROMPTS = ['prompt', 'providerPromptOverride', 'promptOptimizationCandidate', 'promptBeforeOptimization']
/** What the node was made with, or goes back to. A finished clip is compared with it, and isn't out of date for a name. */
const RECORDS = ['generatedOrder', 'generationSource', 'nodeGenerationSettings', 'beforeEdit', 'settingsBeforeTake']

/**
 * The node with prompts that call the canvas's pictures, clips and sounds as `options` call them now. Which ones they mean is known by id. Where
 * a new name would be read as something else's, the former one stays.
 */
export function callNodesByPresentNames(
  node: CanvasWindow,
  options: readonly Named[],
  mentions: readonly Mention[] = readMentions(node),
): CanvasWindow {
  const ofNodes = mentions.filter(({ source }) => /_node$/u.test(source))
  // The prompt of a clip that follows its shot is the storyboard's.
  if (ofNodes.length === 0 || node.data.promptSource === 'script') return node
  const newNames = new Map(
    ofNodes.flatMap(({ id, label }): [string, string][] => {
      const names = options.flatMap((option) => (option.id === id ? option.label : []))
      const isShared = mentions.some((other) => other.id !== id && normalizeMentionText(other.label) === normalizeMentionText(label))
      return names[0] === undefined || names.includes(label) || isShared ? [] : [[id, names[0]]]
    }),
  )
  if (newNames.size === 0) return node

  const known = [...mentions, ...options]
  const readParts = (text: string, readable: readonly Named[]) => {
    let end = 0
    return buildTextMentionSegments(text, readable).map((segment) => {
      end += segment.text.length
      // "@Maranello" is sent as it stands, and not as the picture "Mara".
      const isMeant = segment.type === 'mention' && newNames.has(segment.option.id) && !isInsideWord(text, end)
      return { text: segment.text, id: isMeant ? segment.option.id : undefined }
    })
  }
  const rename = (text: string) =>
    readParts(text, known)
      .map((part) => (part.id === undefined ? part.text : MENTION_TRIGGER + newNames.get(part.id)))
      .join('')
  const listRenamed = (text: string, readable: readonly Named[]) => readParts(text, readable).flatMap(({ id }) => id ?? [])
  const prompt = typeof node.data.prompt === 'string' ? node.data.prompt : ''
  if (!isEqual(listRenamed(prompt, known), listRenamed(rename(prompt), options))) return node

  const renameReference = (reference: unknown) => {
    const { entityId, name } = toRecord(reference)
    const mention = entityId ? undefined : ofNodes.find(({ id, label }) => newNames.has(id) && label === name)
    return mention ? { ...toRecord(reference), name: newNames.get(mention.id) } : reference
  }
  const retell = (record: JsonRecord): JsonRecord =>
    Object.fromEntries(
      Object.entries(record).map(([field, value]) => {
        if (PROMPTS.includes(field) && typeof value === 'string') return [field, rename(value)]
        if (RECORDS.includes(field) && isRecord(value)) return [field, retell(value)]
        if (!Array.isArray(value)) return [field, value]
        if (field === 'references') return [field, value.map(renameReference)]
        if (field !== 'promptMentionReferences') return [field, value]
        return [field, value.map((mention) => ({ ...mention, label: newNames.get(mention.id) ?? mention.label }))]
      }),
    )
  return { ...node, data: retell(node.data), updatedAt: new Date().toISOString() }
}

export const readMentions = ({ data }: CanvasWindow) => toList(toRecord(data).promptMentionReferences).filter(isRecord) as Mention[]
