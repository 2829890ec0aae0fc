import { stableStringify } from '#schema/canvas/stable-hash'
import { resolveGeneratedScriptDirectorBible } from '#schema/production/director-bible'
import { type GeneratedScript, type GeneratedScriptShot, SHOT_CONTENT_FIELDS } from '#schema/production/generated-script'
import { findGeneratedScriptShotLinks } from '#schema/production/shots/shot-links'

const STORYBOARD_FIELDS = [
  ...SHOT_CONTENT_FIELDS,
  'durationSeconds',
  'directorPlan',
  'generationContract',
  'requiredAssetNames',
  'mentionRefs',
] as const

/** Stands for everything that a shot's prompt is composed from. An answer is taken only by a shot that still has it. */
export function createScriptShotStoryboardSignature(shot: GeneratedScriptShot, script?: GeneratedScript): string {
  const { finalPrompt, finalPromptMentionRefs } = shot
  const links = script && findGeneratedScriptShotLinks(script, shot.id)
  return stableStringify({
    ...Object.fromEntries(STORYBOARD_FIELDS.map((field) => [field, shot[field]])),
    // Their numbers move on when an earlier shot is added or deleted.
    timelineSegments: shot.timelineSegments?.map(({ sourceShotIndex: _number, ...segment }) => segment),
    userFinalPrompt: shot.finalPromptSource === 'user' ? { finalPrompt, finalPromptMentionRefs } : undefined,
    // A bible that is missing is told from the assets, whose descriptions follow the world while prompts are being composed.
    directorBible: script && resolveGeneratedScriptDirectorBible({ ...script, characters: [], scenes: [], props: [] }),
    incomingShotLink: links?.incoming,
    outgoingShotLink: links?.outgoing,
  })
}
