import { isEqual } from '../../is-equal'
import { isGeneratedScript, mapShotTexts } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { isRecord, type JsonRecord, readString, toList } from '../../record-reading'
import type { CanvasWindow } from '../canvas-document'
import { createId } from '../create-id'
import { capturePromptSettings, listNewSettings } from '../media-generation-settings'
import { unlessScriptIsDamaged } from '../script-shots'
import { hashStableValue } from '../stable-hash'
import { listReplacedChoices, readLengths, readOwnSettings, returnChoices, withPresentLengths } from './own-choices'

/** Who changes a canvas without its user. */
export type Outsider = 'agent' | 'device' | 'folder' | 'package'

/** What an outsider keeps in a node whose work it has replaced. */
interface OutsideWork {
  /** Stands for the work as it was left, which may be a whole chapter. */
  signature: string
  /** Another one each time that an agent changes settings or pictures. */
  settings?: string
  /** The settings and pictures of an agent that are in the place of the user's. */
  choices?: JsonRecord
  /** Nothing for an agent. */
  by?: Exclude<Outsider, 'agent'>
  /** The node's data as the user had it. It stays until the user goes on with the node, so that undo finds it later, too. */
  replaced?: { id: string; data: JsonRecord }
}

interface WorkFields {
  /** Without these there is no work yet. */
  essential: readonly string[]
  others?: readonly string[]
  /** They are no work, but go and come back with it. */
  companions?: readonly string[]
  /** The same, but for records of earlier versions, which don't know them: there they stay. */
  findings?: readonly string[]
}

/** The fields of a node's data in which people and outsiders work. */
const WORK_FIELDS: Readonly<Record<string, WorkFields>> = {
  // What was read from it, and where it came from.
  'text-editor': { essential: ['text'], findings: ['sourceDocument', 'extractedAssets', 'worldDraft'] },
  'image-generation': { essential: ['prompt'] },
  // Without it, the prompt would follow its shot again.
  'video-generation': { essential: ['prompt'], companions: ['promptSource'] },
  script: { essential: ['script'], findings: ['assetSourceSignature'] },
  'director-stage': { essential: ['objects', 'cameras'], others: ['activeCameraId', 'stage', 'timeline'] },
  composition: {
    essential: ['clips'],
    others: [...['absentClips', 'clipOrderMode', 'excludedSourceWindowIds', 'excludedShotIds'], ...['aspectRatioId', 'exportPresetId']],
  },
}

/** In which earlier versions kept the same, for each type of node its own. */
const EARLIER_FIELDS = [
  ...['replacedFilm', 'replacedStage', 'replacedStoryboard', 'agentTextsSignature'],
  ...['replacedStory', 'agentStorySignature', 'replacedPrompt', 'agentPrompt'],
]

/** The patch with which a node is its user's own again. */
export const NO_REPLACED_WORK: Readonly<Record<string, undefined>> = Object.fromEntries(
  ['agentWork', ...EARLIER_FIELDS].map((field) => [field, undefined]),
)

/** A node's data as others see it: what an outsider has replaced is for the undo of its own user. */
export const withoutReplacedWork = (data: JsonRecord): JsonRecord => setFields({ ...data, ...NO_REPLACED_WORK })

/**
 * What an outsider's change adds to a node's data. `after` is the whole data of a picture or a clip, and of anything else at least its work.
 * Of several changes in a row the user's own work is kept. Nodes that are changed together have the same `id`, and one undo brings all back.
 */
export function recordReplacedWork(
  type: string,
  before: JsonRecord,
  after: JsonRecord,
  by: Outsider = 'agent',
  id = createId('replaced'),
): JsonRecord {
  const known = readOutsideWork(type, before)
  const signature = signWork(type, after)
  // Agents also bring a storyboard's states up to date. The others change only what somebody has changed: be it a shot's length.
  const settings = by === 'agent' && hasNewSettings(type, before, after) ? createId('settings') : undefined
  const isSame = by === 'agent' ? !settings && signWork(type, before) === signature : isEqual(pickWork(type, before), pickWork(type, after))
  // Work that stays is still the user's when the outsider comes back.
  if (isSame) return known ? { ...NO_REPLACED_WORK, agentWork: by === 'agent' ? withLeftChoices(type, before, after, known) : known } : {}
  const isUsers = isUsersWork(type, before, known, by)
  const own = isUsers ? pickWholeWork(type, before, by) : known?.replaced && readOwnWork(type, before, known.replaced, known.choices)
  const replaced = own && { id: isUsers ? id : known!.replaced!.id, data: own }
  const choices = own && by === 'agent' ? readLeftChoices(type, own, after) : undefined
  return { ...NO_REPLACED_WORK, agentWork: setFields({ signature, settings, choices, replaced, by: by === 'agent' ? undefined : by }) }
}

/** An agent may also change only what doesn't count as work, such as a shot's length. */
function withLeftChoices(type: string, before: JsonRecord, after: JsonRecord, known: OutsideWork): OutsideWork {
  const { replaced, choices } = known
  if (!replaced || !choices || !isLeftByOutsider(type, before, known)) return known
  const data = readOwnWork(type, before, replaced, choices)
  return { ...known, replaced: { ...replaced, data }, choices: readLeftChoices(type, data, after) ?? {} }
}

function readLeftChoices(type: string, own: JsonRecord, after: JsonRecord): JsonRecord | undefined {
  if (type === 'script') return readLengths(after)
  return MADE_OF_PROMPTS.includes(type) ? listReplacedChoices(own, after) : undefined
}

/** With what the user has chosen since an agent changed the node. Records of earlier versions know no settings, and leave them. */
function readOwnWork(type: string, data: JsonRecord, replaced: { data: JsonRecord }, choices: JsonRecord | undefined): JsonRecord {
  if (type === 'script' && choices) return withPresentLengths(data, replaced.data, choices)
  if (!MADE_OF_PROMPTS.includes(type)) return replaced.data
  const own = { ...returnChoices(type, data, {}, {}), ...replaced.data }
  return choices ? { ...own, ...returnChoices(type, data, own, choices) } : own
}

/** Tells apart what outsiders have done to the node at different times. Nothing where the user has lost no work to them. */
export function findReplacedWork(type: string, data: JsonRecord): string | undefined {
  const { replaced, signature, settings = '' } = readOutsideWork(type, data) ?? {}
  return replaced && `${replaced.id} ${signature}${settings}`
}

/** The same for what agents have done to work that was there, be it their own. */
export function findAgentWork(type: string, data: JsonRecord): string | undefined {
  const work = readOutsideWork(type, data)
  return work && !work.by ? `${work.replaced?.id ?? ''} ${work.signature}${work.settings ?? ''}` : undefined
}

/** The data with the work that the node showed until an agent changed it. Nothing when it showed none, or the same. */
export function returnToSeenWork(type: string, data: JsonRecord, seen: JsonRecord): JsonRecord | undefined {
  if (!hasWork(type, seen) || (signWork(type, seen) === signWork(type, data) && !hasNewSettings(type, seen, data))) return undefined
  return returnFields(type, data, { ...pickWholeWork(type, seen, 'agent'), agentWork: readOutsideWork(type, seen) })
}

/**
 * The data with what an outsider has replaced back in its place; nothing once the user has gone on with the outsider's work. `seen` is what
 * the node showed until this moment: the user may have typed there what the outsider never knew. Where it shows the same now, the work of
 * another device has lost its place, and comes back.
 */
export function restoreReplacedWork(
  type: string,
  data: JsonRecord,
  seen?: JsonRecord,
): { id: string; data: JsonRecord; by: Outsider } | undefined {
  const work = readOutsideWork(type, data)
  const isLost = seen !== undefined && signWork(type, seen) !== signWork(type, data)
  const isSeen = isLost && isUsersWork(type, seen, readOutsideWork(type, seen), work?.by)
  if (!work?.replaced || !(isSeen || isLeftByOutsider(type, data, work))) return undefined
  const { id } = work.replaced
  const own = isSeen ? pickWholeWork(type, seen, work.by ?? 'agent') : readOwnWork(type, data, work.replaced, work.choices)
  return { id, data: returnFields(type, data, own), by: work.by ?? 'agent' }
}

/** An agent also changes what a prompt is made with: settings, pictures, and what the user has written for the provider in its place. */
const pickWholeWork = (type: string, data: JsonRecord, by: Outsider): JsonRecord => ({
  ...(by === 'agent' && MADE_OF_PROMPTS.includes(type) && capturePromptSettings(data)),
  ...Object.fromEntries(listFindings(type).map((field) => [field, data[field] ?? null])),
  ...setFields(pickFields(data, listWorkFields(type))),
})

const MADE_OF_PROMPTS = ['image-generation', 'video-generation']

const hasNewSettings = (type: string, before: JsonRecord, after: JsonRecord) =>
  MADE_OF_PROMPTS.includes(type) && Object.keys(listNewSettings(before, after)).length > 0

/** Null takes a field away. */
const returnFields = (type: string, data: JsonRecord, own: JsonRecord): JsonRecord =>
  setFields({
    ...withoutFields(data, listWorkFields(type)),
    ...Object.fromEntries(Object.entries(own).map(([field, value]) => [field, value ?? undefined])),
  })

/** The data without what an outsider has replaced, where the user has gone on with the outsider's work: nothing leads back behind that. */
export function forgetReplacedWork(type: string, data: JsonRecord): JsonRecord {
  const work = readOutsideWork(type, data)
  return !work || isLeftByOutsider(type, data, work) ? data : withoutReplacedWork(data)
}

/** The data with the work of `other` in place of its own. */
export const exchangeWork = (type: string, data: JsonRecord, other: JsonRecord): JsonRecord =>
  setFields({ ...withoutFields(data, listKeptFields(type)), ...pickKeptWork(type, other) })

export const isSameWork = (type: string, one: JsonRecord, other: JsonRecord) => signWork(type, one) === signWork(type, other)

/** Stands for what people decide in a node. All else follows by itself: from the World, from other nodes, or from the run that makes it. */
export function signDecisions({ type, title, data }: Pick<CanvasWindow, 'type' | 'title' | 'data'>): string {
  const choices = MADE_OF_PROMPTS.includes(type) ? readOwnSettings(data) : readLengths(data)
  return hashStableValue([title, signWork(type, data), choices])
}

function readOutsideWork(type: string, data: JsonRecord): OutsideWork | undefined {
  const { agentWork } = data
  if (isRecord(agentWork)) return agentWork as unknown as OutsideWork
  const stored = [data.replacedFilm, data.replacedStage, data.replacedStoryboard, data.replacedStory, data.replacedPrompt].find(isRecord)
  const signature = readString(data, 'agentTextsSignature', 'agentStorySignature')
  const { agentPrompt } = data
  if (!stored && !signature && agentPrompt === undefined) return undefined
  // Of films and stages there was no signature, since each edit of the user's took the record away.
  const known = signature ?? (agentPrompt === undefined ? signWork(type, data) : hashStableValue(agentPrompt))
  if (!stored) return { signature: known }
  const { id, data: whole, cut, ...fields } = stored
  return { signature: known, replaced: { id: String(id), data: [whole, cut].find(isRecord) ?? fields } }
}

/**
 * Whether the node holds what its user has made, be it on another device or in the folder. There another program may save every few
 * moments: of that the user's work is what was there before.
 */
function isUsersWork(type: string, data: JsonRecord, known: OutsideWork | undefined, by: Outsider = 'agent'): boolean {
  if (!hasWork(type, data)) return false
  const isByUser = known?.by === 'device' || known?.by === 'folder'
  return !isLeftByOutsider(type, data, known) || (isByUser && (known.by !== by || !known.replaced))
}

/** The clips of a film follow their nodes by themselves. What was kept of one stays until the user edits it in the cutting room. */
const isLeftByOutsider = (type: string, data: JsonRecord, work: OutsideWork | undefined) =>
  work !== undefined && ((type === 'composition' && work.replaced !== undefined) || work.signature === signWork(type, data))

/** Of a storyboard only what its shots say: their pictures and states change while nobody works on it. */
function signWork(type: string, data: JsonRecord): string {
  const { script } = data
  if (type === 'script' && isGeneratedScript(script)) {
    const readTexts = () => script.shots.map((shot) => [shot.id, mapShotTexts((field) => shot[field] || undefined), shot.finalPrompt])
    return hashStableValue(unlessScriptIsDamaged<unknown>(script.shots, readTexts))
  }
  const [field, ...others] = listFields(type)
  return hashStableValue(others.length === 0 && field ? data[field] : pickWork(type, data))
}

export function hasWork(type: string, data: JsonRecord): boolean {
  return (WORK_FIELDS[type]?.essential ?? []).some((field) => {
    const value = data[field]
    return typeof value === 'string' ? value.trim() !== '' : isRecord(value) || toList(value).length > 0
  })
}

const listFields = (type: string): readonly string[] => {
  const { essential, others = [] } = WORK_FIELDS[type] ?? { essential: [] }
  return [...essential, ...others]
}

const listWorkFields = (type: string) => [...listFields(type), ...(WORK_FIELDS[type]?.companions ?? [])]

const listFindings = (type: string) => WORK_FIELDS[type]?.findings ?? []

const listKeptFields = (type: string) => [...listWorkFields(type), ...listFindings(type)]

const withoutFields = (data: JsonRecord, fields: readonly string[]): JsonRecord => ({
  ...withoutReplacedWork(data),
  ...pickFields({}, fields),
})

const pickFields = (data: JsonRecord, fields: readonly string[]) => Object.fromEntries(fields.map((field) => [field, data[field]]))

const pickWork = (type: string, data: JsonRecord) => setFields(pickFields(data, listFields(type)))

export const pickKeptWork = (type: string, data: JsonRecord) => setFields(pickFields(data, listKeptFields(type)))
