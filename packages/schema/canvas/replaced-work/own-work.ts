import { type GeneratedScript, type GeneratedScriptShot, isGeneratedScript } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { listRowIds } from '../../production/shots/editorial-shots'
import { type JsonRecord, toText } from '../../record-reading'
import { insertShot, releaseRows } from '../../scripts/shots/shot-arrangement'
import { editScript } from '../../scripts/shots/storyboard-edits'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
import { createId } from '../create-id'
import { listNewTexts, readScriptTexts } from './lost-work'
import { exchangeWork, hasWork, isSameWork, pickKeptWork } from './node-work'
import { returnWork } from './return-work'

/** What a step of its user has taken out of a node. The recycle bin keeps it, since undo ends with the program. */
export interface OwnReplacedWork {
  /** As it was, with nothing but its work. */
  node: CanvasWindow
  /** Of a storyboard of which only the clip in `node` was deleted, all clips in their order. */
  shotIds?: string[]
}

/** Nothing where there is no work yet. With the id of a shot, only the clip that is deleted with it. */
export function takeOwnWork(node: CanvasWindow, deletedShotId?: string): OwnReplacedWork | undefined {
  const { type, data } = node
  // A prompt that follows its shot comes back with that.
  if (!hasWork(type, data) || data.promptSource === 'script') return undefined
  const work = setFields(pickKeptWork(type, data))
  if (deletedShotId === undefined) return { node: { ...node, data: work } }
  const { script } = data
  const shot = isGeneratedScript(script) ? script.shots.find(({ id }) => id === deletedShotId) : undefined
  if (!isGeneratedScript(script) || !shot) return undefined
  const deleted = { ...script, shots: [shot], editorialShots: undefined, shotLinks: undefined }
  return { node: { ...node, data: { ...work, script: deleted } }, shotIds: script.shots.map(({ id }) => id) }
}

/** What gives way to the work when that comes back into the node. */
export function takeDisplacedWork(present: CanvasWindow, { node, shotIds }: OwnReplacedWork): OwnReplacedWork | undefined {
  if (!shotIds) return takeOwnWork(present)
  const [clip, ...others] = readClips(node.data).flatMap((returning) => listClipsInPlace(readClips(present.data), returning))
  return clip && takeOwnWork(present, others.length === 0 ? clip.id : undefined)
}

/**
 * The canvas with the work back in its node; nothing once the node is gone. A deleted clip comes back into whatever its storyboard says by now,
 * and into no other.
 */
export function returnOwnWork(document: CanvasDocument, work: OwnReplacedWork): CanvasDocument | undefined {
  const { node, shotIds } = work
  const present = findNode(document, node)
  if (!present || (shotIds && !isStoryboardOf(work, present))) return undefined
  const data = shotIds ? withDeletedClips(present.data, node.data, shotIds) : exchangeWork(node.type, present.data, node.data)
  return data === present.data ? document : returnWork(document, new Map([[node.id, shotIds ? { data } : { data, title: node.title }]]))
}

/** Whether the node holds the storyboard that a clip was deleted from, and none of another story. */
export const isStoryboardOf = ({ node }: OwnReplacedWork, { type, data }: Pick<CanvasWindow, 'type' | 'data'>) =>
  type === 'script' && data.assetSourceSignature === node.data.assetSourceSignature

/** Whether the canvas has the work, as after an undo. */
export function isOwnWorkBack(document: CanvasDocument, { node, shotIds }: OwnReplacedWork): boolean {
  const data = findNode(document, node)?.data
  return data !== undefined && (shotIds ? listMissingClips(data, node.data).length === 0 : isSameWork(node.type, data, node.data))
}

/** Whether clips that were merged, split or grouped anew have lost a prompt that their user had written. */
export function isOwnPromptLost(before: GeneratedScript, after: GeneratedScript): boolean {
  const tellRows = (shot: GeneratedScriptShot) => [shot.id, ...listRowIds(shot)].join(' ')
  const stay = new Set(after.shots.flatMap((shot) => [tellRows(shot), shot.finalPrompt]))
  return before.shots.some((shot) => {
    const isOwn = shot.finalPromptSource === 'user' && toText(shot.finalPrompt).trim() !== ''
    return isOwn && !stay.has(tellRows(shot)) && !stay.has(shot.finalPrompt)
  })
}

const findNode = ({ windows }: CanvasDocument, node: CanvasWindow) => windows.find(({ id, type }) => id === node.id && type === node.type)

const readClips = ({ script }: JsonRecord) => (isGeneratedScript(script) ? script.shots : [])

/** Also those that say something else by now. */
function listMissingClips(data: JsonRecord, deleted: JsonRecord): GeneratedScriptShot[] {
  const [present, texts] = [readScriptTexts(data), readScriptTexts(deleted)]
  return readClips(deleted).filter(({ id }) => !present.has(id) || listNewTexts(present.get(id), texts.get(id)).length > 0)
}

/** Those that play a shot of the clip by now. */
function listClipsInPlace(clips: readonly GeneratedScriptShot[], returning: GeneratedScriptShot): GeneratedScriptShot[] {
  const rows = listRowIds(returning)
  return clips.filter((clip) => listRowIds(clip).some((id) => rows.includes(id)))
}

/** They take their shots back from the clips that play them by now, which keep the others. */
function withDeletedClips(data: JsonRecord, deleted: JsonRecord, shotIds: readonly string[]): JsonRecord {
  const { script } = data
  if (!isGeneratedScript(script)) return data
  const createShotId = () => createId('script-shot')
  const returned = listMissingClips(data, deleted).reduce((current, shot) => {
    const rows = listRowIds(shot)
    const order = current.shots.flatMap(listRowIds)
    const place = order.findIndex((id) => rows.includes(id))
    const earlier = place < 0 ? shotIds.slice(0, shotIds.indexOf(shot.id)) : order.slice(0, place)
    const others = editScript(current, (storyboard) => releaseRows(storyboard, (id) => rows.includes(id), createShotId))
    const position = others.shots.findLastIndex((clip) => [clip.id, ...listRowIds(clip)].some((id) => earlier.includes(id))) + 1
    const isTaken = others.shots.some(({ id }) => id === shot.id)
    return editScript(others, (storyboard) => insertShot(storyboard, isTaken ? { ...shot, id: createShotId() } : shot, position))
  }, script)
  return returned === script ? data : { ...data, script: returned }
}
