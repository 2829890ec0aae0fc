import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { createId } from '#schema/canvas/create-id'
import { indexWindows } from '#schema/canvas/canvas-index'
import { recordReplacedWork, withoutReplacedWork } from '#schema/canvas/replaced-work/index'
import { setFields } from '#schema/production/set-fields'
import { type JsonRecord, toRecord, toText } from '#schema/record-reading'

const readReplaced = ({ agentWork }: JsonRecord = {}) => toRecord(toRecord(agentWork).replaced)

/**
 * The canvas after an agent's change of a storyboard. Where that has replaced a prompt that the user had written for a clip, the storyboard as
 * it was comes back with it, be it the agent's own: else the clip would say what the user wrote, and its shot what the agent did.
 */
export function returnTogether(before: readonly CanvasWindow[], after: CanvasDocument, scriptWindowId: string): CanvasDocument {
  const known = indexWindows(before)
  const windows = after.windows.map((node) => keepUsersPrompt(known.get(node.id), node))
  const isRewritten = ({ id, type, data }: CanvasWindow) =>
    type === 'video-generation' &&
    data.sourceScriptWindowId === scriptWindowId &&
    readReplaced(data).id !== undefined &&
    readReplaced(data).id !== readReplaced(known.get(id)?.data).id
  const [former, storyboard] = [known.get(scriptWindowId)?.data, windows.find(({ id }) => id === scriptWindowId)]
  if (!former || !storyboard || !windows.some(isRewritten)) return { ...after, windows }
  const keptId = toText(readReplaced(storyboard.data).id)
  const id = keptId || createId('replaced')
  const kept = keptId ? {} : recordReplacedWork('script', withoutReplacedWork(former), storyboard.data, 'agent', id)
  const together = windows.map((node) => {
    if (node.id === scriptWindowId) return { ...node, data: setFields({ ...node.data, ...kept }) }
    if (!isRewritten(node)) return node
    const agentWork = { ...toRecord(node.data.agentWork), replaced: { ...readReplaced(node.data), id } }
    return { ...node, data: { ...node.data, agentWork } }
  })
  return { ...after, windows: together }
}

/** A clip follows its shot by itself, also when an agent changes that a second time. */
function keepUsersPrompt(before: CanvasWindow | undefined, node: CanvasWindow): CanvasWindow {
  const { prompt, agentWork } = node.data
  const isFollowing = before && agentWork && agentWork === before.data.agentWork && prompt !== before.data.prompt
  if (node.type !== 'video-generation' || !isFollowing) return node
  return { ...node, data: setFields({ ...node.data, ...recordReplacedWork(node.type, before.data, node.data) }) }
}
