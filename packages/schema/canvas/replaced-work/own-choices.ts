import { isEqual } from '../../is-equal'
import { type GeneratedScriptShot, isGeneratedScript } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { isRecord, type JsonRecord, toText } from '../../record-reading'
import { readNodeUploads } from '../generation-inputs/index'
import { readSettings } from '../media-generation-settings'
import { mergeJsonValue } from '../merge-json-value'

/** What users choose of a picture or a clip besides its words. What stands in one line is chosen together. */
const CHOICES: readonly (readonly string[])[] = [
  ['generationMode', 'generationModeSelectionSource'],
  ['cloudModelId', 'videoModel', 'autoModel', 'cloudModelSelectionSource'],
  ['localImageProvider', 'localImageProviderSelectionSource'],
  ['cloudDurationSeconds', 'videoDurationSeconds', 'videoDurationSource'],
  ['voiceMode', 'voiceModeSelectionSource'],
  ...['aspectRatioId', 'imageResolution', 'cloudResolution', 'videoResolution', 'generateAudio'].map((field) => [field]),
  ...['frameGenerationMode', 'videoOperation', 'referencePolicy', 'referenceInputOrder', 'pinnedReferenceIds'].map((field) => [field]),
]
const UPLOADS = ['manualReferenceImages', 'manualReferenceMedia']

/** What an agent has left otherwise than the user had it. Null stands for what it has taken away. */
export function listReplacedChoices(own: JsonRecord, after: JsonRecord): JsonRecord {
  const replaced = [...CHOICES.flat(), ...UPLOADS].filter((field) => !isEqual(own[field] ?? null, after[field] ?? null))
  return Object.fromEntries(replaced.map((field) => [field, after[field] ?? null]))
}

/** The settings and pictures that somebody has chosen by hand. The others follow from the shot, or from what is usual. */
export function readOwnSettings(data: JsonRecord): JsonRecord {
  const isFollowing = (fields: readonly string[]) => fields.some((field) => field.endsWith('Source') && data[field] !== 'manual')
  const following = CHOICES.filter(isFollowing).flat()
  return Object.fromEntries(Object.entries(readSettings(data)).filter(([field]) => !following.includes(field)))
}

/**
 * What the user has chosen: `own`, where the node still has what an agent has `left` in its place, and else what it has now. An upload
 * joins those that come back.
 */
export function returnChoices(type: string, data: JsonRecord, own: JsonRecord, left: JsonRecord): JsonRecord {
  const isReplaced = (field: string) => Object.hasOwn(left, field)
  const choices = CHOICES.flatMap((fields) => {
    const replaced = fields.filter(isReplaced)
    const isStill = replaced.every((field) => isEqual(data[field] ?? null, left[field]))
    if (isStill) return fields.map((field) => [field, (isReplaced(field) ? own : data)[field] ?? null])
    return fields.map((field) => [field, mergeChoice(left[field], own[field], data[field]) ?? null])
  })
  return { ...Object.fromEntries(choices), ...returnUploads(type, data, own, left) }
}

function returnUploads(type: string, data: JsonRecord, own: JsonRecord, left: JsonRecord): JsonRecord {
  const pick = (from: JsonRecord) => Object.fromEntries(UPLOADS.map((field) => [field, from[field] ?? null]))
  if (!UPLOADS.some((field) => Object.hasOwn(left, field))) return pick(data)
  const [theirs, mine, now] = [{ ...own, ...left }, own, data].map(readNodeUploads)
  if (isEqual(theirs, now)) return pick(own)
  const [images, media] = type === 'video-generation' ? [null, mergeList(theirs, mine, now)] : [mergeList(theirs, mine, now), null]
  return { manualReferenceImages: images, manualReferenceMedia: media }
}

/** How long a storyboard's shots are, which no word of them tells. */
export const readLengths = ({ script }: JsonRecord): JsonRecord =>
  Object.fromEntries(listShots(script).map((shot) => [shot.id, LENGTHS.map((field) => shot[field] ?? null)]))

const LENGTHS = ['durationSeconds', 'editorialDurationSeconds', 'intendedCut'] as const

/** The user's storyboard with the lengths that its shots have been given since an agent has `left` them. */
export function withPresentLengths(data: JsonRecord, own: JsonRecord, left: JsonRecord): JsonRecord {
  const { script } = own
  const now = readLengths(data)
  if (!isGeneratedScript(script)) return own
  const shots = script.shots.map((shot) => {
    const lengths = isRecord(shot) && now[shot.id]
    // The rows of a clip share its length.
    const isChosen = Array.isArray(lengths) && left[shot.id] !== undefined && !isEqual(lengths, left[shot.id]) && !shot.timelineSegments
    return isChosen ? setFields({ ...shot, ...Object.fromEntries(LENGTHS.map((field, at) => [field, lengths[at] ?? undefined])) }) : shot
  })
  return { ...own, script: { ...script, shots } }
}

const listShots = (script: unknown) => (isGeneratedScript(script) ? script.shots.filter(isRecord) : []) as GeneratedScriptShot[]

/** Of a list or a record each item is a choice. */
function mergeChoice(left: unknown, own: unknown, now: unknown): unknown {
  if ([left, own, now].some(Array.isArray)) return mergeList(left, own, now)
  return isRecord(now) && isRecord(own) ? mergeJsonValue(left, own, now) : now
}

function mergeList(...versions: [left: unknown, own: unknown, now: unknown]): unknown[] {
  const [left, own, now] = versions.map((list) => (Array.isArray(list) ? list : []).map(asEntity))
  const merged = mergeJsonValue(left, now, own) as { id: string; item?: unknown }[]
  return merged.map(({ id, item }) => item ?? id)
}

/** An id, or an upload. Those of earlier versions are told apart by their files. */
function asEntity(item: unknown) {
  return isRecord(item) ? { id: toText(item.id) || toText(item.blobHash), item } : { id: toText(item) }
}
