import { isEqual } from '../../is-equal'
import { isGeneratedScript } from '../../production/generated-script'
import { isRecord, type JsonRecord, toRecord, toText } from '../../record-reading'
import { findReplacedWork, recordReplacedWork } from './node-work'
import { listNodes } from './outside-work'

/** Where another device has replaced what was here. */
export interface OverwrittenWork {
  windowId: string
  /** Only the final prompt of this shot. */
  shotId?: string
}

/**
 * What an edit adds to a node's data when it takes the place of a prompt that another device has stored while its user was writing: there,
 * undo brings it back. A prompt that follows its shot comes back with that.
 */
export function keepUnseenPrompt(type: string, data: JsonRecord, prompt: string): JsonRecord {
  if (data.promptSource === 'script' || !toText(data.prompt)) return {}
  const recorded = recordReplacedWork(type, data, { prompt }, 'device')
  const { replaced } = toRecord(recorded.agentWork)
  const isOfUser = isRecord(replaced) && toRecord(replaced.data).prompt === data.prompt
  return isOfUser || toRecord(data.agentWork).by === 'device' ? recorded : {}
}

/** Of a canvas that arrives from another device. What was replaced earlier has been told. */
export function listOverwrittenWork(before: JsonRecord, after: JsonRecord): OverwrittenWork[] {
  const known = new Map(listNodes(before).map(({ id, data }) => [id, toRecord(data)]))
  return listNodes(after).flatMap(({ id, type, data }): OverwrittenWork[] => {
    const [own, now, windowId] = [known.get(id), toRecord(data), toText(id)]
    if (!own || isEqual(own, now)) return []
    const replacementId = readReplacementId(toText(type), now)
    if (replacementId && replacementId !== readReplacementId(toText(type), own)) return [{ windowId }]
    const prompts = readPrompts(own)
    return listShots(now).flatMap(({ id: shotId, finalPrompt, finalPromptPrevious: previous }) => {
      const isOverwritten = previous?.isOverwritten && previous.finalPrompt === prompts.get(shotId) && finalPrompt !== previous.finalPrompt
      return isOverwritten ? { windowId, shotId } : []
    })
  })
}

/** The same for as long as others go on with what they have put in its place. */
const readReplacementId = (type: string, data: JsonRecord) => findReplacedWork(type, data)?.split(' ')[0]

const listShots = ({ script }: JsonRecord) => (isGeneratedScript(script) ? script.shots : [])

const readPrompts = (data: JsonRecord) => new Map(listShots(data).map(({ id, finalPrompt }) => [id, finalPrompt]))
