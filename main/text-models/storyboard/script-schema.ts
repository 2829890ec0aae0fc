import { GENERATED_SCRIPT_SHOT_GENERATION_MODES } from '#schema/production/director-plan'
import { SHOT_CONTENT_FIELDS } from '#schema/production/generated-script'
import {
  SHOT_GENERATION_DEPENDENCY_MODES,
  SHOT_MUSIC_MODES,
  SHOT_TRANSITION_TYPES,
} from '#schema/production/shots/shot-generation-contract'
import { GENERATED_SCRIPT_SHOT_LINK_REFERENCE_MODES } from '#schema/production/shots/shot-link-record'
import { SCRIPT_SPEECH_MODES } from '#schema/production/voices/speech-mode'
import { characterIdentitySchemas } from '../assets/asset-identity'
import { BOOLEAN, INTEGER, listOf, membersOf, NUMBER, objectOf, oneOf, type ResponseSchema, STRING } from '../client/response-schema'

const texts = (...names: string[]) => membersOf(names, STRING)

const header = {
  ...texts('title', 'genre', 'durationSuggestion', 'tone', 'summary'),
  storyContext: objectOf({ ...texts('setting', 'visualStyle'), narrativeConstraints: listOf(STRING) }),
  directorBible: objectOf({
    ...texts('storyPremise', 'theme', 'narrativeArc', 'emotionalArc', 'pacingPlan', 'visualStyle'),
    ...texts('identityLock', 'sceneLock', 'propLock', 'audioStrategy'),
    globalPhysicalRules: listOf(STRING),
    viewerComprehensionTest: objectOf(texts('whoWantsWhat', 'whatBlocksIt', 'whatChanges', 'silentRead')),
  }),
}

const assetNames = { name: STRING, aliases: listOf(STRING) }
const assetLooks = texts('summary', 'visualDescription')
const assetGrounds = {
  imagePrompt: STRING,
  visualWeight: INTEGER,
  sourceEvidence: listOf(STRING),
  independentIdentity: BOOLEAN,
  worldMatch: objectOf({ entityId: STRING, confidence: NUMBER, reason: STRING }),
}
const OPTIONAL_IN_ASSETS = ['aliases', 'persona', 'clothing', 'visualWeight', 'worldMatch']
const asset = objectOf({ ...assetNames, ...assetLooks, ...assetGrounds }, OPTIONAL_IN_ASSETS)
const character = objectOf(
  { ...assetNames, persona: STRING, ...characterIdentitySchemas, ...assetLooks, clothing: STRING, ...assetGrounds },
  OPTIONAL_IN_ASSETS,
)

const boundary = objectOf({ type: oneOf(SHOT_TRANSITION_TYPES), ...texts('motif', 'anchorId') }, ['motif', 'anchorId'])

const shotFields = {
  sourceUnitId: STRING,
  durationSeconds: NUMBER,
  editorialDurationSeconds: NUMBER,
  ...texts('acceptanceCriteria', ...SHOT_CONTENT_FIELDS),
  speechMode: oneOf(SCRIPT_SPEECH_MODES),
  sourceEvidence: listOf(STRING),
  directorPlan: objectOf({
    ...texts('sceneLocation', 'sceneBeat', 'dramaticPurpose', 'infoPayload', 'cameraAngle', 'composition', 'blocking'),
    ...texts('openingFrame', 'firstFrameState', 'actionProgression', 'closingFrame', 'lastFrameState', 'propContinuity'),
    propState: objectOf(texts('initial', 'change', 'final', 'forbidden')),
    physicalConstraints: listOf(STRING),
    referenceStrategy: STRING,
    generationMode: oneOf(GENERATED_SCRIPT_SHOT_GENERATION_MODES),
    transitionIntent: STRING,
  }),
  requiredAssetNames: listOf(STRING),
  generationContract: objectOf({
    audio: objectOf({ speech: BOOLEAN, ambience: BOOLEAN, foley: BOOLEAN, music: oneOf(SHOT_MUSIC_MODES) }),
    continuity: objectOf(texts('incomingState', 'outgoingState')),
    transition: objectOf({ incoming: boundary, outgoing: boundary }),
    dependency: oneOf(SHOT_GENERATION_DEPENDENCY_MODES),
  }),
  finalPrompt: STRING,
  finalPromptStatus: oneOf(['ready', 'stale', 'pending']),
  referencedAssetIds: listOf(STRING),
}

const shotLinks = listOf(
  objectOf({
    fromShotIndex: INTEGER,
    toShotIndex: INTEGER,
    ...texts('narrativeBridge', 'actionBridge', 'stateBridge', 'visualBridge', 'audioBridge'),
    transition: boundary,
    referenceMode: oneOf(GENERATED_SCRIPT_SHOT_LINK_REFERENCE_MODES),
    continuityAnchor: STRING,
  }),
)

const sceneNo: ResponseSchema = { ...INTEGER, description: 'One-based scene or group hint shared by consecutive editorial shots.' }

export const scriptResponseSchema = objectOf({
  ...header,
  characters: listOf(character),
  scenes: listOf(asset),
  props: listOf(asset),
  shots: listOf(objectOf({ index: INTEGER, ...shotFields }, ['sourceUnitId'])),
  shotLinks,
})

export const textStoryboardResponseSchema = objectOf({
  ...header,
  shots: listOf(objectOf({ index: INTEGER, sceneNo, ...shotFields }, ['sourceUnitId'])),
  shotLinks,
})
