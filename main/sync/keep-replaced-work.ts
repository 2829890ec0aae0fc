import { readNodePrompt } from '#schema/canvas/merge-json-value'
import {
  listNewTexts,
  listNodes,
  mapNodeData,
  readScriptTexts,
  settleMergedWork,
  withoutRecutClips,
} from '#schema/canvas/replaced-work/index'
import { type GeneratedScriptShot, isGeneratedScript } from '#schema/production/generated-script'
import { resolveGeneratedScriptEditorialShots } from '#schema/production/shots/editorial-shots'
import { setFields } from '#schema/production/set-fields'
import { isRecord, type JsonRecord, toRecord } from '#schema/record-reading'

type Nodes = ReadonlyMap<unknown, JsonRecord>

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
    if (MEDIA.some(isMadeApart)) return setFields({ ...after, ...readNodePrompt(data), text: data.text })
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
    const [before, ...after] = scripts.map((script) => readScriptTexts({ script }))
    const rows = scripts.slice(1).map((script) => new Set(resolveGeneratedScriptEditorialShots(script).map((shot) => shot.id)))
    const isRewritten = ({ id: shotId }: GeneratedScriptShot) =>
      rows.some((ids) => !ids.has(shotId)) && after.some((texts) => listNewTexts(before?.get(shotId), texts.get(shotId)).length > 0)
    return { ...data, script: { ...data.script, shots: data.script.shots.filter((shot) => !isRewritten(shot)) } }
  })
}

/** Where both changed the same text both stay in it, and of what can't be put together one can be undone to. */
export function keepReplacedWork(base: JsonRecord, [theirs, ours]: readonly [JsonRecord, JsonRecord], united: JsonRecord): JsonRecord {
  const [known, left, right] = [base, theirs, ours].map(indexNodes) as [Nodes, Nodes, Nodes]
  return mapNodes(united, (data, id, type) => {
    const [one, other] = [left.get(id), right.get(id)]
    return one && other ? settleMergedWork(type, known.get(id) ?? {}, one, other, data) : data
  })
}

const indexNodes = ({ canvas }: JsonRecord): Nodes => new Map(listNodes(toRecord(canvas)).map(({ id, data }) => [id, toRecord(data)]))

const mapNodes = (snapshot: JsonRecord, change: Parameters<typeof mapNodeData>[1]): JsonRecord =>
  isRecord(snapshot.canvas) ? { ...snapshot, canvas: mapNodeData(snapshot.canvas, change) } : snapshot
