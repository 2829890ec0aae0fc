import { type GeneratedScript, type GeneratedScriptShot, isGeneratedScript } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { type JsonRecord, toText } from '../../record-reading'
import { deleteShot, insertShot } from '../../scripts/shots/shot-arrangement'
import { editScript } from '../../scripts/shots/storyboard-edits'
import type { CanvasDocument, CanvasWindow } from '../canvas-document'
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
  const { script } = node.data
  return takeOwnWork(present, shotIds && isGeneratedScript(script) ? script.shots[0]?.id : undefined)
}

/** The canvas with the work back in its node; nothing once the node is gone. A deleted clip comes back into whatever its storyboard says by now. */
export function returnOwnWork(document: CanvasDocument, { node, shotIds }: OwnReplacedWork): CanvasDocument | undefined {
  const present = findNode(document, node)
  if (!present) return undefined
  const data = shotIds ? withDeletedClips(present.data, node.data, shotIds) : exchangeWork(node.type, present.data, node.data)
  return data === present.data ? document : returnWork(document, new Map([[node.id, shotIds ? { data } : { data, title: node.title }]]))
}

/** Whether the canvas has the work, as after an undo. */
export function isOwnWorkBack(document: CanvasDocument, { node, shotIds }: OwnReplacedWork): boolean {
  const data = findNode(document, node)?.data
  return data !== undefined && (shotIds ? withDeletedClips(data, node.data, shotIds) === data : isSameWork(node.type, data, node.data))
}

/** Whether clips that were merged, split or grouped anew have lost a prompt that their user had written. */
export function isOwnPromptLost(before: GeneratedScript, after: GeneratedScript): boolean {
  const tellRows = ({ id, timelineSegments = [] }: GeneratedScriptShot) =>
    [id, ...timelineSegments.map((row) => row.sourceShotId)].join(' ')
  const stay = new Set(after.shots.flatMap((shot) => [tellRows(shot), shot.finalPrompt]))
  return before.shots.some((shot) => {
    const isOwn = shot.finalPromptSource === 'user' && toText(shot.finalPrompt).trim() !== ''
    return isOwn && !stay.has(tellRows(shot)) && !stay.has(shot.finalPrompt)
  })
}

const findNode = ({ windows }: CanvasDocument, node: CanvasWindow) => windows.find(({ id, type }) => id === node.id && type === node.type)

/** One that says something else by now gives way to it. */
function withDeletedClips(data: JsonRecord, deleted: JsonRecord, shotIds: readonly string[]): JsonRecord {
  const { script } = data
  if (!isGeneratedScript(script) || !isGeneratedScript(deleted.script)) return data
  const [present, texts] = [readScriptTexts(data), readScriptTexts(deleted)]
  const missing = deleted.script.shots.filter(({ id }) => !present.has(id) || listNewTexts(present.get(id), texts.get(id)).length > 0)
  const returned = missing.reduce((current, shot) => {
    const place = current.shots.findIndex(({ id }) => id === shot.id)
    const earlier = shotIds.slice(0, shotIds.indexOf(shot.id))
    const position = place < 0 ? current.shots.findLastIndex(({ id }) => earlier.includes(id)) + 1 : place
    const others = editScript(current, (storyboard) => deleteShot(storyboard, shot.id))
    return editScript(others, (storyboard) => insertShot(storyboard, shot, position))
  }, script)
  return returned === script ? data : { ...data, script: returned }
}
