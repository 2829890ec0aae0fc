import { isEqual } from '../../is-equal'
import { isGeneratedScript, mapShotTexts } from '../../production/generated-script'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '../../record-reading'
import { isCutLost } from './film-cuts'

const STAGE_FIELDS = ['objects', 'cameras', 'stage', 'timeline']
/** Set anew in every camera whenever anything moves. */
const CAMERA_MARK = 'contentVersion'

/** Whether anything is missing in a node's data that `version` says and `common`, which both go back to, does not. */
export function isWorkLost(type: string, common: JsonRecord, version: JsonRecord, after: JsonRecord): boolean {
  const isLost = (from: unknown, value: unknown, to: unknown) => Boolean(value) && !isEqual(value, from) && !isEqual(value, to)
  if (type === 'text-editor') return isLost(common.text, version.text, after.text)
  if (type === 'image-generation') return isLost(common.prompt, version.prompt, after.prompt)
  // A prompt that follows its shot comes back with that.
  if (type === 'video-generation') return version.promptSource !== 'script' && isLost(common.prompt, version.prompt, after.prompt)
  if (type === 'composition') return isCutLost(common, version, after)
  if (type === 'director-stage') return STAGE_FIELDS.some((field) => isChangeLost(common[field], version[field], after[field]))
  if (type !== 'script' || isEqual(version.script, after.script)) return false
  const [from, to] = [readScriptTexts(common), readScriptTexts(after)]
  return [...readScriptTexts(version)].some(([id, texts]) => {
    const lost = listNewTexts(to.get(id), texts)
    return listNewTexts(from.get(id), texts).some((field) => lost.includes(field))
  })
}

/** What the shots of a storyboard say. */
export function readScriptTexts({ script }: JsonRecord): Map<string, JsonRecord> {
  const shots = isGeneratedScript(script) ? script.shots : []
  return new Map(shots.map((shot) => [shot.id, { ...mapShotTexts((field) => shot[field]), finalPrompt: shot.finalPrompt }]))
}

/** The fields in which a shot says something else than in the other version. */
export function listNewTexts(other: JsonRecord = {}, texts: JsonRecord = {}): string[] {
  return Object.keys(texts).filter((field) => texts[field] && !isEqual(texts[field], other[field]))
}

/** Whether anything that `value` has set anew is missing. */
function isChangeLost(from: unknown, value: unknown, to: unknown): boolean {
  if (isEqual(value, from) || isEqual(value, to)) return false
  if (Array.isArray(value)) return isChangeLost(indexById(from), indexById(value), indexById(to))
  if (!isRecord(value)) return value !== undefined
  return Object.entries(value).some(
    ([field, item]) => field !== CAMERA_MARK && isChangeLost(toRecord(from)[field], item, toRecord(to)[field]),
  )
}

const indexById = (list: unknown) => Object.fromEntries(toList(list).map((item, index) => [toText(toRecord(item).id) || index, item]))
