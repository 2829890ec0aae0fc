import { isEqual } from '#schema/is-equal'
import { type GeneratedScriptShot, mapShotTexts } from '#schema/production/generated-script'
import { listRowIds } from '#schema/production/shots/editorial-shots'
import { mergeJsonValue } from '#schema/canvas/merge-json-value'

type Shot = GeneratedScriptShot

/**
 * What an edit that led from `base` to `edited` makes of the `current` shots, which have been given prompts since. Nothing when
 * they are no longer the shots of `base`: they were grouped, generated or edited anew. A replacement takes what it has replaced
 * back whole.
 */
export function rebaseShots(
  base: readonly Shot[],
  edited: readonly Shot[],
  current: readonly Shot[],
  isReplacement: boolean,
): Shot[] | undefined {
  if (!isEqual(base.map(readTexts), current.map(readTexts))) return undefined
  const positions = new Map(base.map(({ id }, position) => [id, position]))
  return edited.map((shot) => {
    const position = positions.get(shot.id) ?? -1
    const [before, now] = [base[position], current[position]]
    if (!before || !now || isEqual(before, now)) return shot
    return isReplacement && !isEqual(before, shot) ? { ...shot, productionShotId: now.productionShotId } : rebaseShot(before, shot, now)
  })
}

function rebaseShot(base: Shot, edited: Shot, current: Shot): Shot {
  const { productionShotId } = current
  // A prompt that was written for other rows says nothing about this unit.
  if (!isEqual(listRowIds(base), listRowIds(edited))) return { ...edited, productionShotId }
  const keepsContent = isEqual(readContent(base), readContent(edited))
  const shot = keepsContent ? (mergeJsonValue(base, edited, current) as Shot) : { ...edited, productionShotId }
  if (isEqual(readPrompt(base), readPrompt(current))) return shot
  return { ...shot, ...readPrompt(fitsAgain(base, edited, current) ? edited : current) }
}

/** What put a model's prompt out of date goes away, and only a model has written since. */
function fitsAgain(base: Shot, edited: Shot, { finalPromptSource, finalPromptPrevious }: Shot): boolean {
  const isModels = [edited.finalPromptSource, finalPromptSource].every((source) => source === 'optimized')
  return (
    base.finalPromptStatus === 'stale' &&
    edited.finalPromptStatus === 'ready' &&
    isModels &&
    finalPromptPrevious?.finalPromptSource !== 'user'
  )
}

const readTexts = (shot: Shot) => ({ ...mapShotTexts((field) => shot[field]), id: shot.id })

function readPrompt(shot: Partial<Shot>) {
  const { finalPrompt, finalPromptSource, finalPromptStatus, finalPromptWrittenFrom } = shot
  const { finalPromptError, finalPromptMentionRefs, finalPromptPrevious } = shot
  return {
    ...{ finalPrompt, finalPromptSource, finalPromptStatus, finalPromptWrittenFrom },
    ...{ finalPromptError, finalPromptMentionRefs, finalPromptPrevious },
  }
}

/** Without its prompt and its numbers. */
function readContent(shot: Shot) {
  const timelineSegments = shot.timelineSegments?.map((segment) => ({ ...segment, sourceShotIndex: undefined }))
  return { ...shot, ...readPrompt({}), index: undefined, timelineSegments }
}
