import { hashStableValue, stableStringify } from '#schema/canvas/stable-hash'
import { resolveGeneratedScriptDirectorBible } from '#schema/production/director-bible'
import { type GeneratedScript, type GeneratedScriptShot, SHOT_CONTENT_FIELDS } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import { findGeneratedScriptShotLinks } from '#schema/production/shots/shot-links'
import { shouldPreserveFinalPrompt } from '#schema/prompts/final-prompt'

const STORYBOARD_FIELDS = [
  ...SHOT_CONTENT_FIELDS,
  'durationSeconds',
  'directorPlan',
  'generationContract',
  'requiredAssetNames',
  'mentionRefs',
] as const

/** Shots and rows are told by numbers, which move on when an earlier one is added or deleted. */
const PLACE = /(第|镜|rows|[Ss]hot) \d+(?:-\d+)?/g

/** Stands for everything that a shot's prompt is composed from. */
export function createScriptShotStoryboardSignature(shot: GeneratedScriptShot, script?: GeneratedScript): string {
  const { finalPrompt, finalPromptMentionRefs } = shot
  const links = script && findGeneratedScriptShotLinks(script, shot.id)
  return stableStringify({
    ...Object.fromEntries(STORYBOARD_FIELDS.map((field) => [field, shot[field]])),
    timelineSegments: shot.timelineSegments?.map(({ sourceShotIndex: _number, ...segment }) => segment),
    userFinalPrompt: shot.finalPromptSource === 'user' ? { finalPrompt, finalPromptMentionRefs } : undefined,
    // A bible that is missing is told from the assets, whose descriptions follow the world while prompts are being composed.
    directorBible: script && resolveGeneratedScriptDirectorBible({ ...script, characters: [], scenes: [], props: [] }),
    // Whether somebody has reviewed a link tells a prompt nothing.
    incomingShotLink: links?.incoming && { ...links.incoming, status: undefined },
    outgoingShotLink: links?.outgoing && { ...links.outgoing, status: undefined },
  }).replace(PLACE, '$1')
}

/** The edited script, whose stale prompts are ready again where the edit has brought back what they were written from. */
export function restoreFittingPrompts(before: GeneratedScript, edited: GeneratedScript): GeneratedScript {
  const known = new Map(before.shots.map((shot) => [shot.id, shot]))
  const shots = edited.shots.map((shot): GeneratedScriptShot => {
    if (shot.finalPromptStatus !== 'stale' || !shouldPreserveFinalPrompt(shot)) return shot
    const previous = known.get(shot.id)
    const wasReady = previous?.finalPromptStatus === 'ready' && previous.finalPrompt === shot.finalPrompt
    const finalPromptWrittenFrom = wasReady
      ? hashStableValue(createScriptShotStoryboardSignature(previous, before))
      : shot.finalPromptWrittenFrom
    if (!finalPromptWrittenFrom) return shot
    return hashStableValue(createScriptShotStoryboardSignature(shot, edited)) === finalPromptWrittenFrom
      ? setFields({ ...shot, finalPromptStatus: 'ready', finalPromptWrittenFrom: undefined })
      : { ...shot, finalPromptWrittenFrom }
  })
  return shots.some((shot, position) => shot !== edited.shots[position]) ? { ...edited, shots } : edited
}
