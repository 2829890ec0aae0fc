import { recordAgentWork, withoutAgentWork } from '#schema/canvas/agent-work'
import { isEqual } from '#schema/is-equal'
import { type GeneratedScriptShot, isGeneratedScript, mapShotTexts } from '#schema/production/generated-script'
import { resolveGeneratedScriptEditorialShots } from '#schema/production/shots/editorial-shots'
import { setFields } from '#schema/production/set-fields'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { isCutLost, withoutRecutClips } from './unite-cuts'

type Nodes = ReadonlyMap<unknown, JsonRecord>

const STAGE_FIELDS = ['objects', 'cameras', 'stage', 'timeline']
const MEDIA = ['imageBlobHash', 'videoBlobHash', 'audioBlobHash']

/**
 * Two storyboards or clips that were made apart for one node are no two halves of one: that of `ours` counts as a whole. The other
 * clip stays in the history of the device that made it.
 */
export function withOneResult(base: JsonRecord, theirs: JsonRecord, ours: JsonRecord): JsonRecord {
  const [known, own] = [indexNodes(base), indexNodes(ours)]
  return mapNodes(theirs, (data, id) => {
    const after = own.get(id)
    if (!after) return data
    const isMadeApart = (field: string) =>
      Boolean(data[field] && after[field]) && new Set([known.get(id)?.[field], data[field], after[field]]).size === 3
    // How long a clip is and how it was made belong to its file. What is written beside it is for the next one.
    if (MEDIA.some(isMadeApart)) return setFields({ ...after, prompt: data.prompt, text: data.text })
    return data.script && after.script && isMadeApart('generatedAt') ? { ...data, script: after.script } : data
  })
}

/**
 * The common version without the shots and clips that one side deleted and the other has worked on, which stay like nodes. A shot that
 * has become part of another isn't deleted, and where shots are grouped, their storyboard rows would be missing.
 */
export function withoutContinuedParts(common: JsonRecord, base: JsonRecord, sides: readonly JsonRecord[]): JsonRecord {
  const known = indexNodes(base)
  const versions = sides.map(indexNodes)
  return mapNodes(common, (data, id, type) => {
    const films = versions.map((nodes) => nodes.get(id)).filter((film) => film !== undefined)
    if (type === 'composition' && films.length === versions.length) return withoutRecutClips(data, films)
    const scripts = [known, ...versions].flatMap((nodes) => nodes.get(id)?.script ?? [])
    if (!isGeneratedScript(data.script) || scripts.length < 3 || !scripts.every(isGeneratedScript)) return data
    if (scripts.some(({ editorialShots }) => editorialShots?.length)) return data
    const [before, ...after] = scripts.map((script) => readTexts({ script }))
    const rows = scripts.slice(1).map((script) => new Set(resolveGeneratedScriptEditorialShots(script).map((shot) => shot.id)))
    const isRewritten = ({ id: shotId }: GeneratedScriptShot) =>
      rows.some((ids) => !ids.has(shotId)) && after.some((texts) => listNewTexts(before?.get(shotId), texts.get(shotId)).length > 0)
    return { ...data, script: { ...data.script, shots: data.script.shots.filter((shot) => !isRewritten(shot)) } }
  })
}

/** Where both changed the same text only one can stay. The other can be undone to, as what an agent replaces. */
export function keepReplacedWork(base: JsonRecord, sides: readonly JsonRecord[], united: JsonRecord): JsonRecord {
  const known = indexNodes(base)
  const versions = sides.map(indexNodes)
  return mapNodes(united, (data, id, type) => {
    const before = known.get(id) ?? {}
    const replaced = versions.map((nodes) => nodes.get(id)).find((version) => version && isReplaced(type, before, version, data))
    return replaced ? setFields({ ...data, ...recordAgentWork(toText(type), withoutAgentWork(replaced), data) }) : data
  })
}

function isReplaced(type: unknown, before: JsonRecord, version: JsonRecord, after: JsonRecord): boolean {
  const isLost = (from: unknown, value: unknown, to: unknown) => Boolean(value) && !isEqual(value, from) && !isEqual(value, to)
  if (type === 'text-editor') return isLost(before.text, version.text, after.text)
  if (type === 'image-generation') return isLost(before.prompt, version.prompt, after.prompt)
  // A prompt that follows its shot comes back with that.
  if (type === 'video-generation') return version.promptSource !== 'script' && isLost(before.prompt, version.prompt, after.prompt)
  if (type === 'composition') return isCutLost(before, version, after)
  if (type === 'director-stage') return STAGE_FIELDS.some((field) => isChangeLost(before[field], version[field], after[field]))
  if (type !== 'script' || isEqual(version.script, after.script)) return false
  const [from, to] = [readTexts(before), readTexts(after)]
  return [...readTexts(version)].some(([id, texts]) => {
    const lost = listNewTexts(to.get(id), texts)
    return listNewTexts(from.get(id), texts).some((field) => lost.includes(field))
  })
}

/** Whether anything that `value` has set anew is missing. */
function isChangeLost(from: unknown, value: unknown, to: unknown): boolean {
  if (isEqual(value, from) || isEqual(value, to)) return false
  if (Array.isArray(value)) return isChangeLost(indexById(from), indexById(value), indexById(to))
  if (!isRecord(value)) return value !== undefined
  return Object.entries(value).some(([field, item]) => isChangeLost(toRecord(from)[field], item, toRecord(to)[field]))
}

const indexById = (list: unknown) => Object.fromEntries(toList(list).map((item, index) => [toText(toRecord(item).id) || index, item]))

/** What the shots of a storyboard say. */
function readTexts({ script }: JsonRecord): Map<string, JsonRecord> {
  const shots = isGeneratedScript(script) ? script.shots : []
  return new Map(shots.map((shot) => [shot.id, { ...mapShotTexts((field) => shot[field]), finalPrompt: shot.finalPrompt }]))
}

/** The fields in which a shot says something else than in the other version. */
function listNewTexts(other: JsonRecord = {}, texts: JsonRecord = {}): string[] {
  return Object.keys(texts).filter((field) => texts[field] && !isEqual(texts[field], other[field]))
}

const listNodes = ({ canvas }: JsonRecord) => toList(toRecord(canvas).windows).filter(isRecord)

const indexNodes = (snapshot: JsonRecord): Nodes => new Map(listNodes(snapshot).map(({ id, data }) => [id, toRecord(data)]))

function mapNodes(snapshot: JsonRecord, change: (data: JsonRecord, id: unknown, type: unknown) => JsonRecord): JsonRecord {
  const { canvas } = snapshot
  if (!isRecord(canvas) || !Array.isArray(canvas.windows)) return snapshot
  const windows = canvas.windows.map((node: unknown) =>
    isRecord(node) && isRecord(node.data) ? { ...node, data: change(node.data, node.id, node.type) } : node,
  )
  return { ...snapshot, canvas: { ...canvas, windows } }
}
