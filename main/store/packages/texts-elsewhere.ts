import { ORDERED_ELSEWHERE, TEXT_ORDERED_ELSEWHERE } from '#schema/canvas/generation-state/index'
import { isOneOf, isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'

const WRITING = ['queued', 'processing']

/**
 * The data of a script's node that another device of the user wrote. The prompts that it has ordered are left out of a batch here, and
 * the node says so while that one writes its script. One that holds a script stays usable.
 */
export function markOrderedTexts(data: JsonRecord, { status, error, promptCompositionTasks }: JsonRecord): JsonRecord {
  const isWriting = isOneOf(WRITING, status) || error === TEXT_ORDERED_ELSEWHERE
  const marked = { ...data, ...ORDERED_ELSEWHERE, ...(isRecord(data.script) && { status: data.status }), error: TEXT_ORDERED_ELSEWHERE }
  return withShotErrors(isWriting ? marked : data, promptCompositionTasks, () => TEXT_ORDERED_ELSEWHERE)
}

/** The same when it comes back to the device that has ordered them: there they are its own. */
export function unmarkOwnTexts(marked: JsonRecord, stored: JsonRecord): JsonRecord {
  const own = new Map(listShots(stored).map(({ id, finalPromptError }) => [id, finalPromptError]))
  const { error, ...others } = marked
  const isOwn = error === TEXT_ORDERED_ELSEWHERE && error !== stored.error && isOneOf(WRITING, stored.status)
  const data = isOwn ? { ...others, ...(stored.error !== undefined && { error: stored.error }) } : marked
  return withShotErrors(data, stored.promptCompositionTasks, ({ id, finalPromptError }) =>
    finalPromptError === TEXT_ORDERED_ELSEWHERE ? own.get(id) : finalPromptError,
  )
}

function withShotErrors(data: JsonRecord, tasks: unknown, errorOf: (shot: JsonRecord) => unknown): JsonRecord {
  const shotIds = Object.keys(toRecord(tasks))
  if (shotIds.length === 0 || !isRecord(data.script)) return data
  const shots = listShots(data).map((shot) => {
    const { finalPromptError: _replaced, ...others } = shot
    const finalPromptError = errorOf(shot)
    return isOneOf(shotIds, shot.id) ? { ...others, ...(finalPromptError !== undefined && { finalPromptError }) } : shot
  })
  return { ...data, script: { ...data.script, shots } }
}

const listShots = ({ script }: JsonRecord) => toList(toRecord(script).shots).map(toRecord)
