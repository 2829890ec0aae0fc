import type { ScriptGenerationResult } from '#schema/generation/results'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { type GeneratedScript, SEGMENT_VIEWPOINT_TYPES, SEGMENT_VISUAL_MODES } from '#schema/production/generated-script'
import { SCRIPT_SPEECH_MODES } from '#schema/production/voices/speech-mode'
import {
  normalizeScriptShotGroupingPlan,
  PLANNED_TRANSITION_TYPES,
  type ScriptShotGroupingPlan,
} from '#schema/scripts/grouping/shot-grouping-plan'
import { MAX_MERGED_SHOT_DURATION_SECONDS, MIN_GENERATION_SECONDS } from '#schema/scripts/shots/shot-merging'
import { SCRIPT_GENERATION_TIMEOUT_MS } from '#schema/scripts/shots/shot-plan'
import { parseJsonObject } from './client/answer-reading'
import { INTEGER, listOf, nullable, objectOf, oneOf, STRING } from './client/response-schema'
import type { TextModel } from './client/text-model'
import { createPlanScript, planTokenBudget } from './plan-script'
import { positiveSeconds, resolveGenerationDurationCapSeconds } from './request-settings'

const segmentSchema = objectOf(
  {
    sourceShotIndex: INTEGER,
    viewpointType: oneOf(SEGMENT_VIEWPOINT_TYPES),
    viewpointCharacterName: nullable(STRING),
    visualMode: oneOf(SEGMENT_VISUAL_MODES),
    speechMode: oneOf(SCRIPT_SPEECH_MODES),
    speakerName: nullable(STRING),
    spokenContent: STRING,
    soundContent: STRING,
    cameraAngle: nullable(STRING),
    shotSize: nullable(STRING),
    cameraMotion: nullable(STRING),
    transitionIn: objectOf({ type: oneOf(PLANNED_TRANSITION_TYPES), motif: nullable(STRING) }, ['motif']),
    continuityCarry: nullable(STRING),
  },
  ['viewpointCharacterName', 'speakerName', 'cameraAngle', 'shotSize', 'cameraMotion', 'continuityCarry'],
)
const scriptShotGroupingResponseSchema = objectOf({ groups: listOf(objectOf({ segments: listOf(segmentSchema), reason: STRING })) })

export async function planScriptShotGrouping(model: TextModel, request: ScriptGenerationRequest): Promise<ScriptGenerationResult> {
  const { prompt, sourceText = '' } = request
  const text = await model.ask({
    purpose: 'script shot grouping',
    system: buildScriptShotGroupingSystemPrompt(resolveGenerationDurationCapSeconds(request), positiveSeconds(request.pacingSceneSeconds)),
    user: `${prompt}\n\n${sourceText}`,
    temperature: 0.1,
    tokenBudget: planTokenBudget(model.maxOutputTokens, sourceText, 8192, 32_768, 200),
    timeoutMs: SCRIPT_GENERATION_TIMEOUT_MS,
    schema: scriptShotGroupingResponseSchema,
    streamed: true,
  })
  const shotGroupingPlan = normalizeScriptShotGroupingPlan(parseJsonObject(text), sourceText)
  const script = createScriptShotGroupingPlaceholderScript(shotGroupingPlan)
  return { ...model.receipt, generatedAt: new Date().toISOString(), script, shotGroupingPlan }
}

function buildScriptShotGroupingSystemPrompt(capSeconds: number, pacingSeconds: number | undefined): string {
  const pacing = `Units of about ${pacingSeconds} seconds suit this production. That is a preference: a scene's own beginning and end come first.`
  return [
    "You are TovanStudio's shot-grouping planner, the editor who decides which rows of a locked storyboard are generated together as one clip.",
    'Inside one clip a video model keeps faces, light, and sound alike across cuts; between two clips they may drift. So put the boundaries between clips where the film itself takes a breath: at a change of place or time, or after a beat has landed.',
    'LOSSLESS: every [SHOT_nnnn] block appears exactly once as a segment, in source order, with its number as sourceShotIndex. A group holds only consecutive shots. A plan that drops, repeats, or reorders one shot is thrown away whole.',
    `LIMITS: add up the durationSeconds of each group's blocks (not providerSourceDurationSeconds). The sum never exceeds ${capSeconds} seconds, and the group never has more shots than the request allows. Close the group before the shot that would break either limit; a single shot may stand alone.`,
    `A clip is paid for with at least ${MIN_GENERATION_SECONDS} seconds, so let a shorter shot join a neighbor of its own scene whenever the limits permit.`,
    ...(pacingSeconds ? [pacing] : []),
    'Keep a line with the reaction to it, and an action with its result. Where a long scene must be divided, divide it at a change of shot size or speaker, with hands and props at rest.',
    'You annotate and never rewrite. spokenContent and soundContent are copied word for word from their own block and are empty when it has none; speakerName is spelled as the block spells it. Keep speechMode, shotSize, cameraAngle, and cameraMotion where the block gives them, with every number in them.',
    'Use the objective viewpoint, the main visual mode, and a cut unless the block asks for something else.',
    'Write reason and continuityCarry in the language of the storyboard, one short sentence each.',
    'Return one JSON object with the member groups, and nothing else.',
  ].join('\n')
}

function createScriptShotGroupingPlaceholderScript({ groups }: ScriptShotGroupingPlan): GeneratedScript {
  const shots = groups.map(({ segments }, position) => ({
    id: `script_shot_grouping_plan_${position + 1}`,
    index: position + 1,
    durationSeconds: Math.min(segments.length * MIN_GENERATION_SECONDS, MAX_MERGED_SHOT_DURATION_SECONDS),
    visualDescription: `Source shots: ${segments.map(({ sourceShotIndex }) => sourceShotIndex).join(', ')}`,
  }))
  return createPlanScript('Script shot grouping plan', 'Lossless grouping plan for existing storyboard shots.', shots)
}
