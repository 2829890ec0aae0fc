import { normalizeVideoDurationSeconds } from '#schema/generation/video-models'
import { type DirectorPlan, normalizeGeneratedScriptShotGenerationMode } from '#schema/production/director-plan'
import { type GeneratedScriptShot, mapShotTexts } from '#schema/production/generated-script'
import { resolveShotGenerationContract, type ShotGenerationContract } from '#schema/production/shots/shot-generation-contract'
import { normalizeShotSizeValue } from '#schema/production/shots/shot-size'
import { hasSpokenWords } from '#schema/production/voices/dialogue'
import { resolveScriptSpeechMode } from '#schema/production/voices/speech-mode'
import { cleanPromptText } from '#schema/prompts/prompt-text'
import { extractPrimaryShotFromVideoPrompt, normalizeVideoPromptLayout } from '#schema/prompts/video/video-prompt-layout'
import { VIDEO_PROMPT_MAX_LENGTH } from '#schema/prompts/video/video-prompt-length'
import { clamp, cutText, type JsonRecord, toText } from '#schema/record-reading'
import { normalizeGeneratedScriptShotPropState } from '#schema/scripts/craft/storyboard-craft'
import { readWrittenLanguage } from '#schema/text-language'
import { clampNumber, readLine, readMember, readNumber, readStringList } from '../client/answer-reading'

const DESCRIPTION_LENGTH = 1800
const TEXT_LENGTH = 240

interface PlanSources {
  visualDescription: string
  emotionChange: string
  requiredAssetNames: string[]
  continuity: ShotGenerationContract['continuity']
}

/** The model has heard of no anchor, and a clip that shares one is made only with its picture. */
const withoutUnknownAnchor = (contract: ShotGenerationContract): ShotGenerationContract =>
  contract.dependency === 'shared_anchor' ? { ...contract, dependency: 'independent' } : contract

/** The shot at a position of the script, counted from 0; nothing when it tells of nothing to see. */
export function normalizeScriptShot(item: JsonRecord, position: number, fixedSeconds: number | undefined): GeneratedScriptShot | undefined {
  const visualDescription = readLine(item, 'visualDescription', DESCRIPTION_LENGTH) || describeByFinalPrompt(item)
  if (visualDescription === '') return undefined
  const speech = readLine(item, 'dialogueOrNarration', 800)
  const dialogueOrNarration = hasSpokenWords(speech) ? speech : undefined
  const speechMode = resolveScriptSpeechMode({ speechMode: readMember(item, 'speechMode'), dialogueOrNarration })
  const defaults = { hasSpeech: speechMode !== 'none', music: 'global_post' } as const
  const contract = withoutUnknownAnchor(resolveShotGenerationContract(readMember(item, 'generationContract'), defaults))
  const emotionChange = readLine(item, 'emotionChange', 160)
  const requiredAssetNames = readStringList(readMember(item, 'requiredAssetNames'), 24)
  const sources = { visualDescription, emotionChange, requiredAssetNames, continuity: contract.continuity }
  const directorPlan = normalizeGeneratedScriptShotDirectorPlan(readMember(item, 'directorPlan'), sources)
  const durationSeconds = fixedSeconds ?? normalizeVideoDurationSeconds(readNumber(readMember(item, 'durationSeconds')))
  const editorialSeconds = readNumber(readMember(item, 'editorialDurationSeconds', 'editDurationSeconds'))
  const sceneNo = readNumber(readMember(item, 'sceneNo'))
  return {
    id: `script_shot_${Math.round(clampNumber(item.index, 1, 999, position + 1))}_${position}`,
    sourceUnitId: readLine(item, 'sourceUnitId', 160) || undefined,
    unitRole: 'editorial_shot',
    sceneNo: sceneNo === undefined ? undefined : Math.max(1, Math.round(sceneNo)),
    index: position + 1,
    durationSeconds,
    editorialDurationSeconds: editorialSeconds === undefined ? undefined : clamp(editorialSeconds, 0.5, durationSeconds),
    acceptanceCriteria: readLine(item, 'acceptanceCriteria', 480) || undefined,
    ...mapShotTexts((field) => readLine(item, field, TEXT_LENGTH) || undefined),
    visualDescription,
    shotSize: normalizeShotSizeValue(cleanPromptText(readMember(item, 'shotSize'))),
    lightingMood: readLine(item, 'lightingMood', TEXT_LENGTH),
    dialogueOrNarration,
    speechMode,
    cameraMotion: readLine(item, 'cameraMotion', TEXT_LENGTH),
    emotionChange: emotionChange || undefined,
    sourceEvidence: readStringList(readMember(item, 'sourceEvidence'), 8),
    directorPlan,
    requiredAssetNames,
    generationContract: {
      ...contract,
      audio: { ...contract.audio, speech: defaults.hasSpeech },
      continuity: { incomingState: directorPlan.openingFrame, outgoingState: directorPlan.closingFrame },
    },
    finalPromptSource: 'generated',
    finalPromptStatus: 'pending',
    referencedAssetIds: readStringList(readMember(item, 'referencedAssetIds'), 16),
  }
}

/** The only use of a prompt that the model wrote against its instructions. */
function describeByFinalPrompt(item: JsonRecord): string {
  const prompt = cutText(toText(readMember(item, 'finalPrompt')), VIDEO_PROMPT_MAX_LENGTH)
  return cutText(extractPrimaryShotFromVideoPrompt(prompt), DESCRIPTION_LENGTH)
}

function normalizeGeneratedScriptShotDirectorPlan(plan: unknown, sources: PlanSources): DirectorPlan {
  const { visualDescription, emotionChange, continuity } = sources
  const read = (key: keyof DirectorPlan, maxLength: number, fallback = '') => readLine(plan, key, maxLength) || cutText(fallback, maxLength)
  const openingFrame = read('openingFrame', 900, continuity.incomingState)
  const closingFrame = read('closingFrame', 900, continuity.outgoingState)
  const propContinuity = read('propContinuity', 720)
  return {
    sceneLocation: read('sceneLocation', 240),
    sceneBeat: read('sceneBeat', 480, visualDescription),
    dramaticPurpose: read('dramaticPurpose', 360, emotionChange),
    cameraAngle: read('cameraAngle', 180),
    composition: read('composition', 360),
    blocking: read('blocking', 600),
    openingFrame,
    actionProgression: cutText(normalizeVideoPromptLayout(readMember(plan, 'actionProgression')) || visualDescription, 900),
    closingFrame,
    propContinuity,
    propState: normalizeGeneratedScriptShotPropState(readMember(plan, 'propState'), propContinuity),
    infoPayload: read('infoPayload', 240),
    firstFrameState: read('firstFrameState', 720, openingFrame),
    lastFrameState: read('lastFrameState', 720, closingFrame),
    physicalConstraints: readStringList(readMember(plan, 'physicalConstraints'), 12).map((constraint) => cutText(constraint, 360)),
    referenceStrategy: read('referenceStrategy', 720, describeRequiredReferences(sources)),
    generationMode: normalizeGeneratedScriptShotGenerationMode(readMember(plan, 'generationMode')),
    transitionIntent: read('transitionIntent', 480),
  }
}

function describeRequiredReferences({ requiredAssetNames: names, visualDescription }: PlanSources): string {
  if (names.length === 0) return ''
  return {
    zh: `必需结构化参考：${names.join('、')}；每项参考只承担其声明角色。`,
    en: `Required structured references: ${names.join(', ')}; each reference serves only its declared role.`,
    ja: `必要な参照：${names.join('、')}。それぞれの見た目は参照画像に合わせる。`,
  }[readWrittenLanguage(visualDescription)]
}
