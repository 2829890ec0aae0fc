import { isRecord, type JsonRecord, toText } from '../record-reading'
import { type GeneratedScript, type GeneratedScriptShot, isGeneratedScript } from '../production/generated-script'
import { setFields } from '../production/set-fields'
import { listRowIds } from '../production/shots/editorial-shots'
import type { CanvasWindow } from './canvas-document'
import { once } from './canvas-index'

/** The storyboards of a canvas by the ids of their script nodes. */
export function mapGeneratedScripts(windows: readonly CanvasWindow[]): Map<string, GeneratedScript> {
  const scripts = new Map<string, GeneratedScript>()
  for (const { id, type, data } of windows) {
    if (type === 'script' && isRecord(data) && isGeneratedScript(data.script)) scripts.set(id, data.script)
  }
  return scripts
}

/**
 * What depends on a storyboard stays as it is when the storyboard is damaged in a way that the rules for scripts don't expect:
 * the rest of the canvas must open all the same.
 */
export function unlessScriptIsDamaged<T>(current: T, update: () => T): T {
  try {
    return update()
  } catch {
    return current
  }
}

/**
 * The shot that a node was made for. Its number counts only when no shot has its id any more: numbers move on when shots are
 * added or removed.
 */
export function findScriptShot(script: GeneratedScript | undefined, shotId: unknown, shotIndex: unknown): GeneratedScriptShot | undefined {
  const shots = script && indexShots(script.shots)
  return shots?.byId.get(shotId) ?? shots?.byNumber.get(shotIndex)
}

/** Every clip of a film looks for its shot whenever the canvas changes. Of two with one id or number the first counts. */
const indexShots = once((shots: readonly GeneratedScriptShot[]) => {
  const named = shots.filter(isRecord).toReversed()
  const by = (key: 'id' | 'index') =>
    new Map<unknown, GeneratedScriptShot>(named.flatMap((shot) => (shot[key] === undefined ? [] : [[shot[key], shot]])))
  return { byId: by('id'), byNumber: by('index') }
})

/** The shot whose clip plays that storyboard row. */
export function findShotOfRow(script: GeneratedScript | undefined, rowId: unknown): GeneratedScriptShot | undefined {
  return script && indexRows(script.shots).get(rowId)?.shot
}

/** How far into its shot that storyboard row begins: 0 for the first, and below 1. */
export function findPlaceInShot({ id }: GeneratedScriptShot, script: GeneratedScript | undefined, rowId: unknown): number {
  const row = script && indexRows(script.shots).get(rowId)
  // A shot keeps its id when its first row moves into another one.
  return row?.shot.id === id ? row.place : 0
}

const indexRows = once((shots: readonly GeneratedScriptShot[]) =>
  unlessScriptIsDamaged(
    new Map<unknown, { shot: GeneratedScriptShot; place: number }>(),
    () => new Map(shots.flatMap((shot) => listRowIds(shot).map((rowId, at, rows) => [rowId, { shot, place: at / rows.length }]))),
  ),
)

/** The id of the shot that a video node plays. Older nodes know only the number of theirs, or an id that it had before. */
export function readVideoShotId(data: JsonRecord, script: GeneratedScript | undefined): string {
  const { sourceScriptShotId, sourceScriptShotIndex, sourceScriptShotMissing } = data
  const shot = findScriptShot(script, sourceScriptShotId, sourceScriptShotMissing ? undefined : sourceScriptShotIndex)
  return toText(shot?.id ?? sourceScriptShotId)
}

/**
 * A clip or guide board whose shot has left is marked, since the next one has its number then. Whatever brings the shot back, the storyboard
 * tells that it is there.
 */
export function forgetLostShot(window: CanvasWindow, scripts: ReadonlyMap<string, GeneratedScript>): CanvasWindow {
  const { type, data } = window
  const isVideo = type === 'video-generation'
  const mark = isVideo ? 'sourceScriptShotMissing' : 'storyboardGuideSourceMissing'
  if (!isRecord(data) || !data[mark]) return window
  const { scriptWindowId, shotId } = isVideo
    ? { scriptWindowId: data.sourceScriptWindowId, shotId: data.sourceScriptShotId }
    : (readGuideBoardBinding(data) ?? {})
  const isFound = findScriptShot(scripts.get(toText(scriptWindowId)), shotId, undefined) !== undefined
  return isFound ? { ...window, data: setFields({ ...data, [mark]: undefined }) } : window
}

/** The shot that a storyboard guide board belongs to, as its node remembers it. */
export function readGuideBoardBinding(data: JsonRecord): { scriptWindowId: unknown; shotId: unknown; shotIndex: unknown } | undefined {
  const { storyboardGuideBinding: binding } = data
  if (!isRecord(binding)) return undefined
  return { scriptWindowId: binding.scriptWindowId, shotId: binding.sourceShotId, shotIndex: binding.sourceShotIndex }
}

/** Such boards are stored as image nodes. */
export function isStoryboardGuideBoard({ type, data }: Pick<CanvasWindow, 'type' | 'data'>): boolean {
  return type === 'image-generation' && isRecord(data.targetAsset) && data.targetAsset.kind === 'motion_board'
}
