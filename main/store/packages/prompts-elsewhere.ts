import { PROMPT_ORDERED_ELSEWHERE } from '#schema/canvas/generation-state/index'
import { isOneOf, isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'

/** The data of a script's node that another device of the user wrote. The prompts that it has ordered are left out of a batch here. */
export function markOrderedPrompts(data: JsonRecord, { promptCompositionTasks }: JsonRecord): JsonRecord {
  return withShotErrors(data, promptCompositionTasks, () => PROMPT_ORDERED_ELSEWHERE)
}

/** The same when it comes back to the device that has ordered them: there they are its own. */
export function unmarkOwnPrompts(data: JsonRecord, stored: JsonRecord): JsonRecord {
  const own = new Map(listShots(stored).map(({ id, finalPromptError }) => [id, finalPromptError]))
  return withShotErrors(data, stored.promptCompositionTasks, ({ id, finalPromptError }) =>
    finalPromptError === PROMPT_ORDERED_ELSEWHERE ? own.get(id) : finalPromptError,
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
