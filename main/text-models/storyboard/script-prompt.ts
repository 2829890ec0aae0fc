import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { normalizeVideoDurationSeconds } from '#schema/generation/video-models'
import { cutText } from '#schema/record-reading'
import { estimateScriptShotScale, MAXIMUM_SHOT_COUNT, resolveScriptShotPlan, type ScriptShotPlan } from '#schema/scripts/shots/shot-plan'
import { detectScriptStoryboardLanguage } from '#schema/scripts/craft/storyboard-language'
import { cleanTextBlock, cutLine } from '../client/answer-reading'
import { TextModelError } from '../client/text-model-error'
import { renderWorldContext, resolveGenerationDurationCapSeconds } from '../request-settings'

export const MAX_SCRIPT_SOURCE_CHARACTERS = 300_000
/** Longer clips are made only by grouping shots. */
export const MAX_SHOT_SECONDS = 15

const STORYBOARD_ONLY =
  'STORYBOARD-ONLY: write no characters, scenes, or props; a parallel exhaustive asset audit owns those arrays. Still put exact source-grounded names into requiredAssetNames, so that the merge can bind them. A first-person narrator goes by the name that the source gives, else by exactly "主人公" (Chinese), "語り手" (Japanese), or "Protagonist" (English), never by a pronoun such as "我", both in requiredAssetNames and as the speaker label of dialogue.'

const ASSET_RULES = [
  'Include character, scene, and prop asset plans.',
  "Asset summary, visualDescription, and imagePrompt stay neutral as to rendering medium. Copy into them no rendering style of the source, the user brief, the directorBible, a reference image, or the World; the World's style is added only when an image is generated.",
  "The World context is only an optional catalogue of reuse candidates, never this script's asset list. Every asset derives from the current source or instruction.",
  'Reuse a World entity only when the current source establishes the same canonical identity. A shared profession, role, type, generic name, appearance, setting, genre, theme, or story function is not enough, nor is being the closest or the only candidate.',
  "Emit worldMatch only for a confirmed same-identity match with confidence of at least 0.9, with that context item's id in worldMatch.entityId and a short evidence-based reason. Otherwise omit it, so that a new asset is generated.",
]

const PRODUCTION_RULES = [
  'Every shot gives editorialDurationSeconds and acceptanceCriteria. The finished-cut duration covers the complete speech and action, independent of any provider minimum.',
  'STRUCTURED PACING GATE: directorPlan.actionProgression holds 3 to 5 contiguous bracketed time ranges that cover exactly 0 to durationSeconds, one range per line. Each phase advances a visible state; the last range holds the reached end state for only 0.5 to 1 s. No slow motion, vague waiting, or decorative camera movement to fill time.',
  'Give every production field of the system prompt, including emotionChange, acceptanceCriteria, editorialDurationSeconds, and the complete directorPlan with infoPayload, firstFrameState, lastFrameState, and propState.',
  'Follow every shootability, faithfulness, dialogue-scene-coverage, pacing-by-mood, craft-gate, and continuity rule of the system prompt exactly.',
  'Write no video prompts in this pass: every finalPrompt is "" and every finalPromptStatus is "pending". A later pass writes each prompt from the approved row, the boundaries of the neighboring shots, and the structured references.',
]

const CAMERA_STYLE =
  "The World's cameraStyle tells how camera and action move in this film. Let each shot's own camera and action fields follow it: the clips are made without it."

export const STORYBOARD_LANGUAGE_RULE = {
  zh: 'Required output language: Chinese. Write every natural-language field in Chinese without mixing languages, and use no English camera, light, or motion terms.',
  en: 'Required output language: English. Write every natural-language field in English without mixing languages.',
  // The shot size is chosen from a list, which the interface translates.
  ja: 'Required output language: Japanese. Write every natural-language field in Japanese without mixing languages, except shotSize, which is in English. A locked camera is "固定カメラ".',
}

const CLOSING_RULES = [
  'Proper names and quoted dialogue stay exactly as in the source.',
  "FINAL SOURCE CHECK: every physical action, change of weather, light, or device state, and sound-producing event is supported by the row's verbatim sourceEvidence; invent none to fill a field. A steady light stays steady. A silent device may stay visually still while its speech is heard. emotionChange may say that a state is maintained. Object and hand inserts carry no facial emotion. soundEffect excludes spoken delivery (whispering, shouted words), which belongs only in dialogueOrNarration.",
  'JSON only.',
]

/** The length that the user gave every shot, if they did. */
export function resolveFixedShotSeconds({ targetShotDurationSeconds }: ScriptGenerationRequest): number | undefined {
  return targetShotDurationSeconds ? normalizeVideoDurationSeconds(targetShotDurationSeconds) : undefined
}

/** Throws for a script that can't come about, before anything is paid for it. */
export function checkScriptOrder(request: ScriptGenerationRequest): void {
  const hasInstruction = cleanTextBlock(request.prompt) !== ''
  if (!hasInstruction && cleanTextBlock(request.sourceText) === '')
    throw new TextModelError('Script prompt or source text is required.', { code: 'GENERATION_PROMPT_REQUIRED' })
  // An instruction may ask for a part of the text, and a plan for a short film of it.
  const { recommendedShotCount, hardShotCount } = resolveScriptShotPlan(request)
  if (hasInstruction || hardShotCount || recommendedShotCount <= MAXIMUM_SHOT_COUNT) return
  throw new TextModelError(`The text would take about ${recommendedShotCount} shots.`, { code: 'SCRIPT_SOURCE_TOO_LONG' })
}

/** The user prompt of a full script and of a storyboard alone. */
export function buildScriptPrompt(request: ScriptGenerationRequest): string {
  checkScriptOrder(request)
  const sourceText = cutText(cleanTextBlock(request.sourceText), MAX_SCRIPT_SOURCE_CHARACTERS)
  const instruction = cleanTextBlock(request.prompt)
  const plan = resolveScriptShotPlan({ ...request, sourceText })
  const [count, runtime, unit] = [describeShotCount(plan), describeRuntime(plan), describeGenerationUnit(request)]
  const requirements = [
    'Produce a complete short story script structure.',
    "HARD COMPLETENESS: cover the full causal chain up to the story's ending or payoff, and never stop after a mid-climax beat. A rescue, approval, return, or epilogue in the source must appear as shots.",
    count.rule,
    runtime.rule,
    'DURATION ANTI-COLLAPSE: durations follow natural speech and visible action, not a mechanical default or a duration histogram. Never shorten a dialogue cut for variety. An explicitly fixed duration stays unchanged.',
    ...(request.responseMode === 'text_storyboard_table' ? [STORYBOARD_ONLY] : ASSET_RULES),
    unit.rule,
    ...PRODUCTION_RULES,
    ...(request.worldContext?.cameraStyle ? [CAMERA_STYLE] : []),
    STORYBOARD_LANGUAGE_RULE[
      request.readerLanguage ?? detectScriptStoryboardLanguage({ locale: request.locale, sourceText, prompt: instruction })
    ],
    ...CLOSING_RULES,
  ]
  return [
    `Request identity: ${cutLine(request.runId, 180) || 'untracked'} (metadata; never copy it into the script)`,
    `Locale: ${request.locale ?? 'zh'}`,
    `Source scale: ${estimateScriptShotScale(sourceText).sourceCharacters} non-whitespace characters`,
    `Shot count: ${count.setting}`,
    `Total runtime: ${runtime.setting}`,
    `Provider generation unit (durationSeconds): ${unit.setting}`,
    "Finished-cut unit (editorialDurationSeconds): equal to or shorter than the generation length. The story's runtime is the sum of editorialDurationSeconds, not of durationSeconds.",
    '',
    'Existing World context:',
    renderWorldContext(request.worldContext, ['worldId', 'worldName', 'lore', 'stylePrompt', 'styleNegativePrompt', 'cameraStyle']),
    '',
    'User instruction:',
    instruction || '(generate from source text)',
    '',
    'Referenced source text:',
    sourceText || '(none)',
    '',
    'Generation requirements:',
    ...requirements.map((rule) => `- ${rule}`),
  ].join('\n')
}

/** Said twice: before the story, and again among the rules after it. */
interface Constraint {
  setting: string
  rule: string
}

function describeShotCount({ hardShotCount, minimumShotCount, maximumShotCount, recommendedShotCount }: ScriptShotPlan): Constraint {
  if (!hardShotCount) {
    return {
      setting:
        "unrestricted. Decide the count from the complete source's length, narrative density, dialogue, action and reaction beats, transitions, and closure. Do not infer a count or a runtime from numbers or duration phrases inside the source or the instruction.",
      rule: 'Set the shot count yourself, with no minimum, maximum, default, or precomputed target: enough to keep causal events, actions, reactions, dialogue turns, emotional changes, transitions, and closure. Never truncate the story or fill it out to match an estimated count.',
    }
  }
  const range = `${minimumShotCount}-${maximumShotCount} shots (recommended ${recommendedShotCount})`
  return {
    setting: `${range}, a hard constraint.`,
    rule: `Generate ${range}. This is mandatory; spread them across the complete narrative, not only its opening half.`,
  }
}

function describeRuntime({ targetDurationSeconds, minimumTotalDurationSeconds, maximumTotalDurationSeconds }: ScriptShotPlan): Constraint {
  if (targetDurationSeconds === undefined) {
    return {
      setting: 'adaptive; no target is imposed.',
      rule: "The runtime emerges from complete coverage as the sum of editorialDurationSeconds, while durationSeconds stays each shot's 4-15 s generation unit.",
    }
  }
  const sum = `the sum of all editorialDurationSeconds lies between ${minimumTotalDurationSeconds} and ${maximumTotalDurationSeconds} seconds`
  return {
    setting: `target ${targetDurationSeconds} seconds; ${sum}.`,
    rule: `HARD RUNTIME: ${sum} (target ${targetDurationSeconds} seconds). Plan speech and action within this budget, without faster delivery.`,
  }
}

function describeGenerationUnit(request: ScriptGenerationRequest): Constraint {
  const fixedSeconds = resolveFixedShotSeconds(request)
  if (fixedSeconds) {
    return {
      setting: `exactly ${fixedSeconds} seconds for every shot.`,
      rule: `Set every durationSeconds to exactly ${fixedSeconds}, and still give an independent editorialDurationSeconds.`,
    }
  }
  const capSeconds = Math.min(MAX_SHOT_SECONDS, resolveGenerationDurationCapSeconds(request))
  return {
    setting: `4-${capSeconds} seconds, long enough for the exact speech at natural delivery speed and for the visible action.`,
    rule: 'Decide durationSeconds by the shared SPEECH-FIRST TIMING rule of the system prompt, keeping the established narrative and camera-cut boundaries.',
  }
}
