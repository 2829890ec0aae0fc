import { isOneOf, isRecord, toText, toTexts } from '../record-reading'
import { readWrittenLanguage, type WrittenLanguage } from '../text-language'
import {
  normalizeShotGenerationContract,
  resolveShotGenerationContract,
  type ShotGenerationContract,
  type ShotTransitionType,
} from './shots/shot-generation-contract'
import { resolveScriptSpeechMode, type ScriptSpeechMode } from './voices/speech-mode'

/** From structured reference images, from a designed first frame, or from designed first and last frames. */
export const GENERATED_SCRIPT_SHOT_GENERATION_MODES = ['multi_reference', 'first_frame_i2v', 'first_last_frame_i2v'] as const
export type GeneratedScriptShotGenerationMode = (typeof GENERATED_SCRIPT_SHOT_GENERATION_MODES)[number]

/** A shot's staging in three beats: the opening frame (T0), the action (T1) and the closing frame (T2). */
export interface DirectorPlan {
  sceneLocation: string
  sceneBeat: string
  dramaticPurpose: string
  /** What the viewer learns. */
  infoPayload: string
  cameraAngle: string
  composition: string
  blocking: string
  openingFrame: string
  firstFrameState: string
  actionProgression: string
  closingFrame: string
  lastFrameState: string
  propContinuity: string
  propState?: { initial: string; change: string; final: string; forbidden: string }
  physicalConstraints: string[]
  referenceStrategy: string
  generationMode: GeneratedScriptShotGenerationMode
  transitionIntent: string
}

/** The fields of a generated script's shot that its staging is made from. */
export interface DirectedShot {
  visualDescription: string
  emotionChange?: string
  requiredAssetNames?: string[]
  dialogueOrNarration?: string
  speechMode?: ScriptSpeechMode
  directorPlan?: Partial<DirectorPlan>
  generationContract?: ShotGenerationContract
}

/** The shot's plan; what it leaves open is told by the rest of the shot. */
export function resolveGeneratedScriptShotDirectorPlan(shot: DirectedShot): DirectorPlan {
  const plan = shot.directorPlan
  const language = readWrittenLanguage(toText(shot.visualDescription))
  const continuity = normalizeShotGenerationContract(shot.generationContract)?.continuity
  const openingFrame = toText(plan?.openingFrame) || (continuity?.incomingState ?? '')
  const closingFrame = toText(plan?.closingFrame) || (continuity?.outgoingState ?? '')
  return {
    sceneLocation: toText(plan?.sceneLocation),
    sceneBeat: toText(plan?.sceneBeat) || toText(shot.visualDescription),
    dramaticPurpose: toText(plan?.dramaticPurpose) || toText(shot.emotionChange),
    infoPayload: toText(plan?.infoPayload),
    cameraAngle: toText(plan?.cameraAngle),
    composition: toText(plan?.composition),
    blocking: toText(plan?.blocking),
    openingFrame,
    firstFrameState: toText(plan?.firstFrameState) || openingFrame,
    actionProgression: toText(plan?.actionProgression) || toText(shot.visualDescription),
    closingFrame,
    lastFrameState: toText(plan?.lastFrameState) || closingFrame,
    propContinuity: toText(plan?.propContinuity),
    ...(isRecord(plan?.propState) && {
      propState: {
        initial: toText(plan.propState.initial),
        change: toText(plan.propState.change),
        final: toText(plan.propState.final),
        forbidden: toText(plan.propState.forbidden),
      },
    }),
    physicalConstraints: toTexts(plan?.physicalConstraints),
    referenceStrategy: toText(plan?.referenceStrategy) || defaultReferenceStrategy(shot, language),
    generationMode: normalizeGeneratedScriptShotGenerationMode(plan?.generationMode),
    transitionIntent: toText(plan?.transitionIntent) || defaultTransitionIntent(shot, language),
  }
}

/** Stores the resolved plan and speech mode with the shot; its contract continues from the plan's first to its last frame. */
export function synchronizeGeneratedScriptShotDirectorPlan<S extends DirectedShot>(
  shot: S,
): S & { directorPlan: DirectorPlan; generationContract: ShotGenerationContract; speechMode: ScriptSpeechMode } {
  const speechMode = resolveScriptSpeechMode(shot)
  const defaults = { hasSpeech: speechMode !== 'none', music: 'global_post' } as const
  const generationContract = resolveShotGenerationContract(shot.generationContract, defaults)
  // The plan is read with the contract that gets stored, or a second synchronisation would describe other transitions.
  const directorPlan = resolveGeneratedScriptShotDirectorPlan({ ...shot, generationContract })
  const continuity = { incomingState: directorPlan.openingFrame, outgoingState: directorPlan.closingFrame }
  return { ...shot, directorPlan, generationContract: { ...generationContract, continuity }, speechMode }
}

/**
 * Takes over the contract of the production shot, which an accepted take may have changed. The states in it replace the
 * plan's older frames, or the next synchronisation would bring those back.
 */
export function adoptProductionShotContract<S extends DirectedShot>(shot: S, generationContract: ShotGenerationContract) {
  const plan = resolveGeneratedScriptShotDirectorPlan(shot)
  const openingFrame = toText(generationContract.continuity.incomingState) || plan.openingFrame
  const closingFrame = toText(generationContract.continuity.outgoingState) || plan.closingFrame
  const directorPlan = {
    ...plan,
    openingFrame,
    firstFrameState: plan.firstFrameState === plan.openingFrame ? openingFrame : plan.firstFrameState,
    closingFrame,
    lastFrameState: plan.lastFrameState === plan.closingFrame ? closingFrame : plan.lastFrameState,
  }
  return synchronizeGeneratedScriptShotDirectorPlan({ ...shot, directorPlan, generationContract })
}

export function normalizeGeneratedScriptShotGenerationMode(value: unknown): GeneratedScriptShotGenerationMode {
  return isOneOf(GENERATED_SCRIPT_SHOT_GENERATION_MODES, value) ? value : 'multi_reference'
}

export function defaultReferenceStrategy(shot: DirectedShot, language: WrittenLanguage): string {
  const names = toTexts(shot.requiredAssetNames)
  if (names.length === 0) return ''
  return {
    zh: `使用结构化多参考绑定保持 ${names.join('、')} 的身份、场景与道具一致性；每项参考只承担其声明角色。`,
    en: `Use structured multi-reference binding to preserve the identity, scene, and prop continuity of ${names.join(', ')}; each reference serves only its declared role.`,
    ja: `${names.join('、')}の見た目は、それぞれの参照画像に合わせる。`,
  }[language]
}

export function defaultTransitionIntent(shot: DirectedShot, language: WrittenLanguage): string {
  const transition = normalizeShotGenerationContract(shot.generationContract)?.transition
  if (!transition) return ''
  const { incoming, outgoing } = transition
  const [before, after] = { zh: ['入镜', '出镜'], en: ['Incoming', 'Outgoing'], ja: ['始まり', '終わり'] }[language] as [string, string]
  return [
    describeBoundary(before, incoming.type, incoming.motif, language),
    describeBoundary(after, outgoing.type, outgoing.motif, language),
  ]
    .filter(Boolean)
    .join(language === 'en' ? '; ' : '；')
}

function describeBoundary(
  label: string,
  type: ShotTransitionType | undefined,
  motif: string | undefined,
  language: WrittenLanguage,
): string {
  return !type || type === 'none' ? '' : `${label} ${describeTransition({ type, motif }, language)}`
}

/** The type with its motif in parentheses. */
export function describeTransition({ type, motif }: { type: ShotTransitionType; motif?: string }, language: WrittenLanguage): string {
  const text = toText(motif)
  if (text === '') return type
  return language === 'en' ? `${type} (${text})` : `${type}（${text}）`
}
