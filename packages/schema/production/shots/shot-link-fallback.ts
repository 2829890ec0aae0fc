/*
 * Writes a provisional link for two neighbouring shots from their director plans, contracts,
 * sounds and shared assets, in the language of their descriptions. The text contains fixed phrases
 * that ask for a review or hold a state across the cut. Other functions here later find those
 * phrases again by exact wording, to strip them or to recognise a made-up link. The templates and
 * the phrase lists therefore have to change together, and links stored with an older wording are
 * matched only while that wording stays listed.
 */
import { cutText, toText, toTexts } from '../../record-reading'
import { readWrittenLanguage, type WrittenLanguage } from '../../text-language'
import { describeTransition, resolveGeneratedScriptShotDirectorPlan } from '../director-plan'
import { normalizeShotGenerationContract } from './shot-generation-contract'
import {
  createShotLinkId,
  type GeneratedScriptShotLink,
  type GeneratedScriptShotLinkReferenceMode,
  inferSharedTransition,
  type LinkedShot,
  SHOT_LINK_TEXT_LENGTHS,
} from './shot-link-record'

/** A link for two shots that have none: it tells what the shots say about their cut and asks for a review. */
export function createFallbackGeneratedScriptShotLink(from: LinkedShot, to: LinkedShot): GeneratedScriptShotLink {
  // Both descriptions are joined, so the two shots get one language between them and the bridges
  // are not mixed.
  const language = readWrittenLanguage(`${toText(from.visualDescription)}${toText(to.visualDescription)}`)
  const transition = inferSharedTransition(from, to)
  const referenceMode = inferFallbackReferenceMode(to)
  const fromPlan = resolveGeneratedScriptShotDirectorPlan(from)
  const toPlan = resolveGeneratedScriptShotDirectorPlan(to)
  // A normalized contract holds an empty string for a state it lacks, hence `||` rather than `??`:
  // both a missing contract and an empty state fall back to the plan's frame.
  const fromState = normalizeShotGenerationContract(from.generationContract)?.continuity.outgoingState || fromPlan.closingFrame
  const toState = normalizeShotGenerationContract(to.generationContract)?.continuity.incomingState || toPlan.openingFrame

  const unstated = UNSTATED[language]
  const orUndefined = (state: string) => state || unstated.state
  // The action bridge takes the plan's frames even where a contract states something else; the
  // contract's states go into the state bridge. The two bridges can therefore differ for the same
  // cut.
  const fromT2 = orUndefined(fromPlan.closingFrame)
  const toT0 = orUndefined(toPlan.openingFrame)
  const fromSound = toText(from.soundEffect) || unstated.lastSound
  const toSound = toText(to.soundEffect) || unstated.firstSound
  const transitionText = describeTransition(transition, language)
  // The texts are built in all three languages and one set is picked by key, so a further language
  // needs an entry here, in `UNSTATED`, in `HELD_STATE` and in the anchor texts.
  const texts = {
    zh: {
      narrativeBridge: `镜 ${from.index} 的“${fromPlan.sceneBeat}”引出镜 ${to.index} 的“${toPlan.sceneBeat}”。`,
      actionBridge: `上一镜 T2「${fromT2}」→ 下一镜 T0「${toT0}」；首个可见反应与动作方向需导演复核。`,
      stateBridge: `上一镜出点「${orUndefined(fromState)}」→ 下一镜入点「${orUndefined(toState)}」。`,
      visualBridge: `${transitionText}；镜 ${from.index} 的构图/视线/运动方向须与镜 ${to.index} 首帧对接，当前为兼容性推导，需复核屏幕方向与光线。`,
      audioBridge: `上一镜声音「${fromSound}」→ 下一镜声音「${toSound}」；需明确 J-cut、L-cut 或硬切。`,
    },
    en: {
      narrativeBridge: `Shot ${from.index} “${fromPlan.sceneBeat}” causes shot ${to.index} “${toPlan.sceneBeat}”.`,
      actionBridge: `Previous T2 “${fromT2}” → next T0 “${toT0}”; director review is required for the first visible response and action direction.`,
      stateBridge: `Previous outgoing state “${orUndefined(fromState)}” → next incoming state “${orUndefined(toState)}”.`,
      visualBridge: `${transitionText}; verify composition, eyeline, screen direction, camera motion, and lighting across the boundary.`,
      audioBridge: `Previous sound “${fromSound}” → next sound “${toSound}”; specify J-cut, L-cut, or hard cut.`,
    },
    ja: {
      narrativeBridge: `「${fromPlan.sceneBeat}」から「${toPlan.sceneBeat}」へ続く。`,
      actionBridge: `前のショットの終わり「${fromT2}」→ 次のショットの始まり「${toT0}」；最初に見える反応と動きの方向は要確認。`,
      stateBridge: `前のショットの終わりの状態「${orUndefined(fromState)}」→ 次のショットの始まりの状態「${orUndefined(toState)}」。`,
      visualBridge: `${transitionText}；構図・視線・動きの方向を次のショットの最初の画につなげる。`,
      audioBridge: `前のショットの音「${fromSound}」→ 次のショットの音「${toSound}」；音を先行させるか、残すか、同時に切るかは要確認。`,
    },
  }[language]
  // An empty result means that no anchor is needed; the key is then left out of the link below.
  const continuityAnchor = describeContinuityAnchor(listSharedAssets(from, to), referenceMode, language)

  // Cut here already: the link is stored, and reading it back must not change it.
  return {
    id: createShotLinkId(from.id, to.id),
    fromShotId: from.id,
    toShotId: to.id,
    narrativeBridge: cutText(texts.narrativeBridge, SHOT_LINK_TEXT_LENGTHS.narrativeBridge),
    actionBridge: cutText(texts.actionBridge, SHOT_LINK_TEXT_LENGTHS.actionBridge),
    stateBridge: cutText(texts.stateBridge, SHOT_LINK_TEXT_LENGTHS.stateBridge),
    visualBridge: cutText(texts.visualBridge, SHOT_LINK_TEXT_LENGTHS.visualBridge),
    audioBridge: cutText(texts.audioBridge, SHOT_LINK_TEXT_LENGTHS.audioBridge),
    transition,
    referenceMode,
    ...(continuityAnchor && { continuityAnchor: cutText(continuityAnchor, SHOT_LINK_TEXT_LENGTHS.continuityAnchor) }),
    status: 'needs_review',
  }
}

/** Earlier versions took Japanese shots for Chinese ones. What they told of a cut is no text of the user's. */
export function isChineseFallback(
  { narrativeBridge, actionBridge, status }: GeneratedScriptShotLink,
  { visualDescription }: LinkedShot,
): boolean {
  // All three signs must hold: the review status, the opening of the Chinese narrative template,
  // and the fixed start and end of its action bridge. The `s` flag lets the quoted frames contain
  // line breaks. A link that was marked ready or whose action text was reworded at its end is not
  // taken for a fallback.
  const isMadeUp = status === 'needs_review' && narrativeBridge.startsWith('镜 ') && /^上一镜 T2「.*需导演复核。$/su.test(actionBridge)
  return isMadeUp && readWrittenLanguage(toText(visualDescription)) === 'ja'
}

/** What the shots say nothing of. */
const UNSTATED = {
  zh: { state: '未定义', lastSound: '安静尾音', firstSound: '安静起音' },
  en: { state: 'undefined', lastSound: 'quiet tail', firstSound: 'quiet start' },
  ja: { state: '未定', lastSound: '静かな余韻', firstSound: '静かな出だし' },
}

/** What a fallback asks of whoever reviews it. */
const REVIEW_REQUESTS = [
  '；首个可见反应与动作方向需导演复核',
  '，当前为兼容性推导，需复核屏幕方向与光线',
  '；需明确 J-cut、L-cut 或硬切',
  '待指定可见连续性锚点与参考资产。',
  '; director review is required for the first visible response and action direction',
  '; specify J-cut, L-cut, or hard cut',
  'Specify the visible continuity anchor and reference asset.',
  '；最初に見える反応と動きの方向は要確認',
  '；音を先行させるか、残すか、同時に切るかは要確認',
  'つながりの目印と参照アセットは要確認。',
]
/** Holds only where the story goes on in the same place. */
const HELD_STATE = {
  zh: '；同时锁定上一镜 T2 与下一镜 T0 的姿态、位置和道具状态',
  en: '; lock pose, position, and prop state from T2 into T0',
  ja: '；姿勢・位置・小道具の状態を次のショットへ引き継ぐ',
}
/**
 * Matches the `state` words of `UNSTATED` inside the quotation marks that the templates put around
 * them, so an ordinary “undefined” without those marks is left alone. A changed word or quotation
 * mark must be changed here as well.
 */
const UNKNOWN_STATE = /「(?:未定义|未定)」|“undefined”/u

/** The link as a model is told of it: without requests to the reviewer, and without bridges from or to an unknown state. */
export function withoutReviewRequests(link: GeneratedScriptShotLink): GeneratedScriptShotLink {
  // One unknown state empties the whole bridge: `Previous T2 “undefined” → next T0 “seated”`
  // becomes an empty string, since half a bridge tells nothing of the cut. Otherwise just the
  // requests go. Most are listed without their final full stop, so the sentence before them keeps
  // its ending.
  const settle = (text: string) => (UNKNOWN_STATE.test(text) ? '' : removeTexts(text, REVIEW_REQUESTS))
  const { continuityAnchor } = link
  return {
    ...link,
    narrativeBridge: settle(link.narrativeBridge),
    actionBridge: settle(link.actionBridge),
    stateBridge: settle(link.stateBridge),
    visualBridge: settle(link.visualBridge),
    audioBridge: settle(link.audioBridge),
    ...(continuityAnchor && { continuityAnchor: settle(continuityAnchor) }),
  }
}

/** For a cut to another place or time, where people and things have moved. */
export function withoutHeldState({ continuityAnchor, ...link }: GeneratedScriptShotLink): GeneratedScriptShotLink {
  // The phrases of all languages are tried, so the link's language need not be known. `Shared
  // asset anchor: lamp; lock pose, position, and prop state from T2 into T0.` becomes `Shared
  // asset anchor: lamp.`, and the asset itself stays named.
  return { ...link, ...(continuityAnchor && { continuityAnchor: removeTexts(continuityAnchor, Object.values(HELD_STATE)) }) }
}

/**
 * `replace` with a string takes the part literally and removes its first occurrence; a part that
 * is not found changes nothing.
 */
const removeTexts = (text: string, removed: readonly string[]) => removed.reduce((left, part) => left.replace(part, ''), text)

/**
 * Only the later shot decides, as it is the one that takes media over. Its contract comes first;
 * an independent shot or one without a contract is judged by the generation mode of its plan.
 */
function inferFallbackReferenceMode(to: LinkedShot): GeneratedScriptShotLinkReferenceMode {
  const dependency = normalizeShotGenerationContract(to.generationContract)?.dependency
  if (dependency === 'shared_anchor') return 'shared_anchor'
  if (dependency === 'sequential') return 'previous_last_frame'
  return resolveGeneratedScriptShotDirectorPlan(to).generationMode === 'multi_reference' ? 'editorial_only' : 'designed_first_frame'
}

/**
 * Names must be equal after `toTexts`; spelling variants of one asset do not count as shared.
 */
function listSharedAssets(from: LinkedShot, to: LinkedShot): string[] {
  const toAssets = toTexts(to.requiredAssetNames)
  return toTexts(from.requiredAssetNames).filter((name) => toAssets.includes(name))
}

function describeContinuityAnchor(
  sharedAssets: readonly string[],
  referenceMode: GeneratedScriptShotLinkReferenceMode,
  language: WrittenLanguage,
): string {
  // Shared assets are named in every reference mode, `editorial_only` included.
  if (sharedAssets.length > 0) {
    return {
      zh: `共享资产锚点：${sharedAssets.join('、')}${HELD_STATE.zh}。`,
      en: `Shared asset anchor: ${sharedAssets.join(', ')}${HELD_STATE.en}.`,
      ja: `共通のアセット：${sharedAssets.join('、')}${HELD_STATE.ja}。`,
    }[language]
  }
  // An editorial cut takes over no media, and the link validation asks for no anchor in this mode
  // either.
  if (referenceMode === 'editorial_only') return ''
  // These sentences stand in `REVIEW_REQUESTS` in full, so for a model the anchor becomes an empty
  // string.
  return {
    zh: '待指定可见连续性锚点与参考资产。',
    en: 'Specify the visible continuity anchor and reference asset.',
    ja: 'つながりの目印と参照アセットは要確認。',
  }[language]
}
