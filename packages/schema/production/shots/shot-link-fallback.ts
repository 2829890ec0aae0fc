import { cutText, toText, toTexts } from '../../record-reading'
import { readProseLanguage } from '../../text-language'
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
  const chinese = readProseLanguage(`${toText(from.visualDescription)}${toText(to.visualDescription)}`) === 'zh'
  const transition = inferSharedTransition(from, to)
  const referenceMode = inferFallbackReferenceMode(to)
  const fromPlan = resolveGeneratedScriptShotDirectorPlan(from)
  const toPlan = resolveGeneratedScriptShotDirectorPlan(to)
  const fromState = normalizeShotGenerationContract(from.generationContract)?.continuity.outgoingState || fromPlan.closingFrame
  const toState = normalizeShotGenerationContract(to.generationContract)?.continuity.incomingState || toPlan.openingFrame

  const orUndefined = (state: string) => state || (chinese ? '未定义' : 'undefined')
  const fromT2 = orUndefined(fromPlan.closingFrame)
  const toT0 = orUndefined(toPlan.openingFrame)
  const fromSound = toText(from.soundEffect) || (chinese ? '安静尾音' : 'quiet tail')
  const toSound = toText(to.soundEffect) || (chinese ? '安静起音' : 'quiet start')
  const transitionText = describeTransition(transition, chinese ? 'zh' : 'en')
  const texts = chinese
    ? {
        narrativeBridge: `镜 ${from.index} 的“${fromPlan.sceneBeat}”引出镜 ${to.index} 的“${toPlan.sceneBeat}”。`,
        actionBridge: `上一镜 T2「${fromT2}」→ 下一镜 T0「${toT0}」；首个可见反应与动作方向需导演复核。`,
        stateBridge: `上一镜出点「${orUndefined(fromState)}」→ 下一镜入点「${orUndefined(toState)}」。`,
        visualBridge: `${transitionText}；镜 ${from.index} 的构图/视线/运动方向须与镜 ${to.index} 首帧对接，当前为兼容性推导，需复核屏幕方向与光线。`,
        audioBridge: `上一镜声音「${fromSound}」→ 下一镜声音「${toSound}」；需明确 J-cut、L-cut 或硬切。`,
      }
    : {
        narrativeBridge: `Shot ${from.index} “${fromPlan.sceneBeat}” causes shot ${to.index} “${toPlan.sceneBeat}”.`,
        actionBridge: `Previous T2 “${fromT2}” → next T0 “${toT0}”; director review is required for the first visible response and action direction.`,
        stateBridge: `Previous outgoing state “${orUndefined(fromState)}” → next incoming state “${orUndefined(toState)}”.`,
        visualBridge: `${transitionText}; verify composition, eyeline, screen direction, camera motion, and lighting across the boundary.`,
        audioBridge: `Previous sound “${fromSound}” → next sound “${toSound}”; specify J-cut, L-cut, or hard cut.`,
      }
  const continuityAnchor = describeContinuityAnchor(listSharedAssets(from, to), referenceMode, chinese)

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

/** What a fallback asks of whoever reviews it. */
const REVIEW_REQUESTS = [
  '；首个可见反应与动作方向需导演复核',
  '，当前为兼容性推导，需复核屏幕方向与光线',
  '；需明确 J-cut、L-cut 或硬切',
  '待指定可见连续性锚点与参考资产。',
  '; director review is required for the first visible response and action direction',
  '; specify J-cut, L-cut, or hard cut',
  'Specify the visible continuity anchor and reference asset.',
]
const UNKNOWN_STATE = /「未定义」|“undefined”/u

/** The link as a model is told of it: without requests to the reviewer, and without bridges from or to an unknown state. */
export function withoutReviewRequests(link: GeneratedScriptShotLink): GeneratedScriptShotLink {
  const settle = (text: string) =>
    UNKNOWN_STATE.test(text) ? '' : REVIEW_REQUESTS.reduce((settled, request) => settled.replace(request, ''), text)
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

function inferFallbackReferenceMode(to: LinkedShot): GeneratedScriptShotLinkReferenceMode {
  const dependency = normalizeShotGenerationContract(to.generationContract)?.dependency
  if (dependency === 'shared_anchor') return 'shared_anchor'
  if (dependency === 'sequential') return 'previous_last_frame'
  return resolveGeneratedScriptShotDirectorPlan(to).generationMode === 'multi_reference' ? 'editorial_only' : 'designed_first_frame'
}

function listSharedAssets(from: LinkedShot, to: LinkedShot): string[] {
  const toAssets = toTexts(to.requiredAssetNames)
  return toTexts(from.requiredAssetNames).filter((name) => toAssets.includes(name))
}

function describeContinuityAnchor(
  sharedAssets: readonly string[],
  referenceMode: GeneratedScriptShotLinkReferenceMode,
  chinese: boolean,
): string {
  if (sharedAssets.length > 0) {
    return chinese
      ? `共享资产锚点：${sharedAssets.join('、')}；同时锁定上一镜 T2 与下一镜 T0 的姿态、位置和道具状态。`
      : `Shared asset anchor: ${sharedAssets.join(', ')}; lock pose, position, and prop state from T2 into T0.`
  }
  if (referenceMode === 'editorial_only') return ''
  return chinese ? '待指定可见连续性锚点与参考资产。' : 'Specify the visible continuity anchor and reference asset.'
}
