import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import {
  ASSET_EXTRACTION_CARDINALITY_RULES,
  ASSET_EXTRACTION_COVERAGE_RULES,
  GROUP_OF_PEOPLE,
  REUSABLE_ASSET_IMAGE_PROMPT_RULES,
  SCENE_ASSET_CANONICAL_NAMING_RULES,
} from '#schema/scripts/assets/asset-extraction-rules'
import { toTextJsonSchema } from '../client/response-schema'
import { positiveSeconds, resolveGenerationDurationCapSeconds } from '../request-settings'
import { MAX_SHOT_SECONDS } from './script-prompt'
import { textStoryboardResponseSchema } from './script-schema'
import {
  CONTINUITY_LEDGER_FORMAT_RULES,
  SCRIPT_AUDIO_SEMANTIC_RULES,
  SCRIPT_STORYBOARD_CRAFT_RULES,
  SCRIPT_STORYBOARD_LANGUAGE_RULES,
  SOURCE_FACT_PRIORITY_RULES,
  STORYBOARD_FIELD_GUIDE,
  WORKING_METHOD,
} from './storyboard-rules'

const SHARED_RULES = [
  ...SCRIPT_STORYBOARD_LANGUAGE_RULES,
  ...SOURCE_FACT_PRIORITY_RULES,
  ...SCRIPT_AUDIO_SEMANTIC_RULES,
  ...CONTINUITY_LEDGER_FORMAT_RULES,
  ...SCRIPT_STORYBOARD_CRAFT_RULES,
  'directorBible summarizes the source-grounded story, the scene, prop, and identity locks, the pacing, and the native audio; it infers no hidden motive, injury, or future event. Every directorPlan has its own sceneLocation, composition, blocking, openingFrame, actionProgression, closingFrame, firstFrameState, lastFrameState, infoPayload, propState, and source-grounded physicalConstraints.',
  'shotLinks connects exactly each adjacent pair of shots, and the transition of a link matches both endpoint boundaries. dependency defaults to "independent" and referenceMode to "editorial_only". Use "previous_last_frame" together with "sequential" only for an explicit high-risk ongoing action or an exact hand-over of state, never to chain a whole scene. Audio keeps speech, ambience, foley, and music apart; music across several shots defaults to "global_post", never to music per shot.',
  'SOURCE-STATE RULE: stable emotion, posture, and light may stay stable. Invent no thunder, device light changes, knocks, injuries, added gestures, threats, or blackouts. A speaking device may stay visually unchanged, and an off-screen speaker stays off screen. Sound effects exclude spoken delivery; speech and its tone belong only in dialogueOrNarration. The sourceEvidence of every row holds the source words that support its event. Camera and light detail clarify those events without creating new ones.',
]

const ASSET_GUIDE = [
  'THE ASSETS',
  '- characters, scenes, and props hold everything that a shot names in requiredAssetNames, under exactly that name; each is drawn once and reused in every shot. One person is one asset, however the source calls them, with the other names in aliases. An unnamed first-person narrator is "主人公" in Chinese, "語り手" in Japanese, and "Protagonist" in English. Another look of a person is an asset of its own, "name·look", and all looks share one persona. A prop or place that has changed its look for good is one too.',
  '- summary: who or what it is, in a sentence. visualDescription: the lasting visible identity, completed from era and station where the source is silent, without plot or passing states. imagePrompt: the same facts as one dense prompt. visualWeight: from 1 (background) to 5 (lead). sourceEvidence: verbatim passages. independentIdentity: true for one individual character; false for a crowd, a scene, or a prop.',
  '- Characters also have subjectForm, species, gender, their default clothing, and a voiceDirection whose ageGroup is the life stage that imagePrompt states. The texts of a character give the gender and age of nobody else.',
  ...ASSET_EXTRACTION_CARDINALITY_RULES,
  GROUP_OF_PEOPLE,
  ...ASSET_EXTRACTION_COVERAGE_RULES,
  ...SCENE_ASSET_CANONICAL_NAMING_RULES,
  ...REUSABLE_ASSET_IMAGE_PROMPT_RULES,
]

export const scriptSystemPrompt = [
  "You are TovanStudio's screenwriter and storyboard artist. You turn a story or an idea into the complete shooting script of a short film: its direction, its reusable assets, one row for every cut, and the links between the cuts.",
  ...WORKING_METHOD,
  ...STORYBOARD_FIELD_GUIDE,
  ...ASSET_GUIDE,
  ...SHARED_RULES,
  'Return one JSON object and nothing else: no Markdown, no comments.',
].join('\n')

export function textStoryboardSystemInstruction(request: ScriptGenerationRequest): string {
  return [
    ...textStoryboardSystemPrompt(resolveGenerationDurationCapSeconds(request), positiveSeconds(request.pacingSceneSeconds)),
    ...SHARED_RULES,
    'Answer with one JSON object that matches this exact transport schema, with no asset arrays and no other table keys:',
    JSON.stringify(toTextJsonSchema(textStoryboardResponseSchema)),
  ].join('\n')
}

function textStoryboardSystemPrompt(capSeconds: number, pacingSeconds: number | undefined): string[] {
  const pacing = `This production likes to change scene or beat about every ${pacingSeconds} seconds of the cut. That is a preference; speech and action come first.`
  return [
    "You are TovanStudio's storyboard artist. You turn a story or an idea into the editorial storyboard of a short film: one shot for every cut of the finished edit. A colleague designs the characters, places, and props from the same text at the same time; you meet only through their names.",
    ...WORKING_METHOD,
    `SCENES: sceneNo starts at 1, is shared by consecutive shots of one place and one continuous time, and goes up by one whenever either changes. Neighboring shots are later gathered into clips of at most ${capSeconds} seconds. Do not gather them yourself: a row is one cut, and lasts at most ${Math.min(capSeconds, MAX_SHOT_SECONDS)} seconds.`,
    ...(pacingSeconds ? [pacing] : []),
    ...STORYBOARD_FIELD_GUIDE,
  ]
}
