/*
 * Words a timeline segment as one short line: its time range, its viewing details in brackets and
 * its description. The range, viewpoint and clause helpers are exported as well, and the timed
 * prompt takes its viewpoint wording from here. All of them are pure and take the language as an
 * argument, which selects both labels and separators.
 */
import type { ShotTransitionBoundary, ShotTransitionType } from '../../production/shots/shot-generation-contract'
import { nameShotSize } from '../../production/shots/shot-size'
import { toText, toTexts } from '../../record-reading'
import type { TextLanguage } from '../../text-language'
import { roundSeconds } from '../../production/shots/editorial-shots'
import type { GeneratedScriptTimelineSegment, SegmentViewpointType } from '../../production/generated-script'

/**
 * Partial, because a type without an entry means that there is nothing to tell. Plain cuts are
 * left out of both tables for that reason.
 */
type BridgeLabels = Partial<Record<ShotTransitionType, string>>

const SEGMENT_BRIDGE_LABELS_ZH: BridgeLabels = {
  match_cut: '匹配剪辑承接',
  dissolve: '叠化承接',
  whip_pan: '甩镜承接',
  fade: '渐变承接',
}
const SEGMENT_BRIDGE_LABELS_EN: BridgeLabels = {
  match_cut: 'match-cut bridge',
  dissolve: 'dissolve bridge',
  whip_pan: 'whip-pan bridge',
  fade: 'fade bridge',
}

const VIEWPOINT_LABELS: Record<SegmentViewpointType, Record<TextLanguage, string>> = {
  objective: { zh: '客观视角', en: 'objective viewpoint' },
  character_pov: { zh: '角色主观视角', en: 'character POV' },
  over_shoulder: { zh: '过肩视角', en: 'over-shoulder viewpoint' },
  omniscient: { zh: '全知视角', en: 'omniscient viewpoint' },
  insert: { zh: '插入视角', en: 'insert viewpoint' },
}

/** The line that stands for a segment in its unit's visual description. */
export function formatTimelineSegmentSummary(segment: GeneratedScriptTimelineSegment, language: TextLanguage): string {
  // The order here is the order in the brackets. The main image is the normal case and isn't
  // mentioned, and the first segment has no bridge because nothing precedes it.
  const details = [
    formatViewpoint(segment, language),
    segment.visualMode === 'main' ? '' : segment.visualMode,
    // The stored names are Chinese, and one Han character would make readers take the whole text for Chinese.
    nameShotSize(segment.shotSize, language),
    segment.cameraAngle,
    segment.cameraMotion,
    segment.startSeconds > 0 ? describeSegmentBridge(segment.transitionIn, language) : '',
  ]
    .map(toText)
    .filter(Boolean)
    .join(language === 'zh' ? '｜' : ' | ')
  // Without any details the brackets disappear too, and the description follows the range
  // directly.
  return `${formatSegmentRange(segment, language)}${details && `（${details}）`} ${segment.visualDescription}`
}

export function formatSegmentRange(
  { startSeconds, endSeconds }: Pick<GeneratedScriptTimelineSegment, 'startSeconds' | 'endSeconds'>,
  language: TextLanguage,
): string {
  return `[${formatTime(startSeconds)}-${formatTime(endSeconds)}${language === 'zh' ? '秒' : 's'}]`
}

export function formatTime(seconds: number): string {
  // Converting the number to a string drops needless decimals, so two seconds read "2" and not
  // "2.0".
  return String(roundSeconds(seconds))
}

/** How a segment takes over from the one before it; nothing for a plain cut. */
function describeSegmentBridge(transition: ShotTransitionBoundary | undefined, language: TextLanguage): string {
  // A missing transition and a type without a label both end in an empty string, which the summary
  // filters out.
  const label = transition && (language === 'zh' ? SEGMENT_BRIDGE_LABELS_ZH : SEGMENT_BRIDGE_LABELS_EN)[transition.type]
  if (!label) return ''
  const motif = toText(transition.motif)
  return motif === '' ? label : `${label}${language === 'zh' ? '：' : ': '}${motif}`
}

export function formatViewpoint(
  { viewpointType, viewpointCharacterName }: Pick<GeneratedScriptTimelineSegment, 'viewpointType' | 'viewpointCharacterName'>,
  language: TextLanguage,
): string | undefined {
  const name = toText(viewpointCharacterName)
  // The name is used only for a character's own view. Other types keep their general label even if
  // a name is stored, and a character view without a name does as well.
  if (viewpointType === 'character_pov' && name) return language === 'zh' ? `${name}主观视角` : `${name} POV`
  // The optional access covers stored types outside the table. The result is then undefined, and
  // callers have to choose their own fallback.
  return VIEWPOINT_LABELS[viewpointType]?.[language]
}

export function uniqueClauses(texts: readonly (string | undefined)[], language: TextLanguage): string {
  // Accepts undefined entries and leaves it to toTexts to turn the list into plain strings before
  // joining.
  return joinClauses(toTexts(texts), language)
}

export function joinClauses(texts: readonly string[], language: TextLanguage): string {
  // Joins the texts as they are: an empty one would leave two separators in a row, so blanks have
  // to be removed beforehand.
  return texts.join(language === 'zh' ? '；' : '; ')
}
