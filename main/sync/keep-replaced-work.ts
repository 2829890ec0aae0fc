import { recordAgentWork, withoutAgentWork } from '#schema/canvas/agent-work'
import { isEqual } from '#schema/is-equal'
import { type GeneratedScriptShot, isGeneratedScript, mapShotTexts } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import { isRecord, type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'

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
    // How long a clip is and how it is cut belong to its file.
    if (MEDIA.some(isMadeApart)) return after
    return data.script && after.script && isMadeApart('generatedAt') ? { ...data, script: after.script } : data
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
  if (type !== 'script' || isEqual(version.script, after.script)) return false
  const [from, to] = [readTexts(before), readTexts(after)]
  return [...readTexts(version)].some(([key, text]) => isLost(from.get(key), text, to.get(key)))
}

/** What the shots of a storyboard say, by shot and field. */
function readTexts({ script }: JsonRecord): Map<string, unknown> {
  const shots = isGeneratedScript(script) ? script.shots : []
  const textsOf = (shot: GeneratedScriptShot) => ({ ...mapShotTexts((field) => shot[field]), finalPrompt: shot.finalPrompt })
  return new Map(shots.flatMap((shot) => Object.entries(textsOf(shot)).map(([field, text]) => [`${shot.id} ${field}`, text] as const)))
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
