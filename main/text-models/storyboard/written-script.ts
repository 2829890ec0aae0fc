import { type JsonRecord, numberOr, toList, toRecord } from '#schema/record-reading'
import { parseJsonObject, readLine } from '../client/answer-reading'
import { readBrokenOffObject } from '../client/broken-off-json'
import { objectOf, type ResponseSchema } from '../client/response-schema'
import { TextModelError } from '../client/text-model-error'
import type { ModelCall } from '../client/transports'
import { MAX_SCRIPT_SOURCE_CHARACTERS } from './script-prompt'

export interface WrittenScript {
  script: JsonRecord
  /** Otherwise it broke off among its shots, of which the last ones are missing. A script that lacks only links is whole. */
  isWhole: boolean
}

const ASSET_LISTS = ['characters', 'scenes', 'props']
const ASSET_OUTLINE = ['name', 'aliases', 'summary']
const SHOT_OUTLINE = ['index', 'sceneNo', 'visualDescription', 'dialogueOrNarration', 'soundEffect', 'requiredAssetNames']
/** The next ones are written like them. */
const WHOLE_SHOTS = 2

/** Throws the parser's error for a text that holds no whole shot. */
export function readScript(text: string, schema?: ResponseSchema): WrittenScript {
  try {
    return { script: parseJsonObject(text), isWhole: true }
  } catch (failure) {
    const { value: script = {}, openList } = readBrokenOffObject(text) ?? {}
    const lacksAssets = ASSET_LISTS.some((list) => schema?.properties?.[list] && (list === openList || !(list in script)))
    if (toList(script.shots).length === 0 || lacksAssets) throw failure
    return { script, isWhole: openList !== 'shots' }
  }
}

/** Asks for what is missing, under the rules by which the script was begun. */
export function buildContinuationRequest({ system, user, schema }: Pick<ModelCall, 'system' | 'user' | 'schema'>, begun: JsonRecord) {
  const { shots, shotLinks } = schema?.properties ?? {}
  const count = toList(begun.shots).length
  return {
    purpose: 'continue script',
    system,
    user: [
      user,
      '',
      `Your answer to this request was cut off at the output limit. Its first ${count} shots are whole and stay as they are; they stand below, all but the last ones in short.`,
      `Write only what is missing: the shots from index ${count + 1} on, up to the ending of the story, and in shotLinks the links between all neighbors, from shot 1 on. Repeat nothing else. Be terser than before, so that the ending fits.`,
      'Return one JSON object with the members shots and shotLinks, and nothing else.',
      '',
      'Script so far:',
      JSON.stringify(outlineScript(begun)).slice(-MAX_SCRIPT_SOURCE_CHARACTERS),
    ].join('\n'),
    schema: shots && shotLinks && objectOf({ shots, shotLinks }),
  }
}

/** What the rest has to agree with. Whole, it would leave a small model no room for the rest. */
function outlineScript(begun: JsonRecord): JsonRecord {
  const { shotLinks: _written, ...script } = begun
  const shots = toList(begun.shots).map(toRecord)
  const assets = ASSET_LISTS.filter((list) => list in script).map((list) => [
    list,
    toList(script[list]).map((asset) => pick(asset, ASSET_OUTLINE)),
  ])
  return {
    ...script,
    ...Object.fromEntries(assets),
    shots: [...shots.slice(0, -WHOLE_SHOTS).map(outlineShot), ...shots.slice(-WHOLE_SHOTS)],
  }
}

function outlineShot(shot: JsonRecord): JsonRecord {
  const { lastFrameState } = toRecord(shot.directorPlan)
  const { outgoing } = toRecord(toRecord(shot.generationContract).transition)
  return { ...pick(shot, SHOT_OUTLINE), lastFrameState, transition: outgoing }
}

const pick = (record: unknown, keys: readonly string[]) =>
  Object.fromEntries(Object.entries(toRecord(record)).filter(([key]) => keys.includes(key)))

export function continueScript(begun: JsonRecord, answer: string): WrittenScript {
  const { script: rest, isWhole } = readScript(answer)
  const kept = toList(begun.shots)
  const written = toList(rest.shots).map(toRecord)
  const isNumberedOn = numberOr(written[0]?.index, 1) > 1
  // Some models count from 1 again, or even write the whole script once more.
  const repeats = readAction(written[0]) === readAction(kept[0]) ? kept.length : 0
  const added = isNumberedOn ? written.filter(({ index }) => numberOr(index, 0) > kept.length) : written.slice(repeats)
  if (added.length === 0) throw new TextModelError('The rest of the script has no new shots.')
  const shots = [...kept, ...added.map((shot, position) => ({ ...shot, index: kept.length + position + 1 }))]
  return { script: { ...begun, shots, shotLinks: isNumberedOn || repeats > 0 ? rest.shotLinks : [] }, isWhole }
}

const readAction = (shot: unknown) => readLine(shot, 'visualDescription', 1800)
