/*
 * Writes the timed form of a unit's prompt, one block per timeline segment. A block opens with its
 * time range and the way the cut begins, goes on with the fixed list of timeline fields, and ends
 * with optional lines on states, props and handoff. Helpers word the scene, viewpoint, visual
 * mode, transition and speech in the requested language, and fall back to a neutral phrase or an
 * empty string for missing values. Speech takes two passes: a sentence is composed for the way the
 * line is delivered, then a speaker who would be named twice in a row is reduced to one mention.
 */
import type { ShotTransitionBoundary } from '../../production/shots/shot-generation-contract'
import { type PlayedCut, readSegmentContent } from '../../production/shots/editorial-shots'
import { readFormerPlace } from '../../production/shots/former-place'
import { describeShotSize } from '../../production/shots/shot-size'
import type { GeneratedScriptShot, GeneratedScriptTimelineSegment } from '../../production/generated-script'
import { resolveSpeechDelivery } from '../../production/voices/speech-mode'
import { readPresentPlan } from './clip-plan'
import { formatViewpoint } from './segment-summary'
import type { TextLanguage } from '../../text-language'
import { cleanPromptText, joinDistinctClauses, joinPresent, promptLanguage } from '../prompt-text'
import { composeSpreadsheetSourceFacts } from './spreadsheet-facts'
import { HANDOFF_LABELS, performanceTexts } from '../video/video-prompt-labels'
import {
  formatVideoPromptTimelineRange,
  VIDEO_TIMELINE_FIELDS,
  VIDEO_TIMELINE_SILENCE,
  type VideoTimelineFieldKey,
} from '../timeline/timed-video-prompt'

type Segment = GeneratedScriptTimelineSegment
type Wording = Readonly<Record<TextLanguage, string>>

/**
 * Keyed by plain strings, since stored data may hold a mode that isn't listed. Such a mode is left
 * out of the camera line.
 */
const VISUAL_MODES: Readonly<Record<string, Wording>> = {
  main: { zh: '主画面', en: 'main image' },
  insert: { zh: '插入镜头', en: 'insert shot' },
  cutaway: { zh: '切出画面', en: 'cutaway' },
  picture_in_picture: { zh: '画中画', en: 'picture-in-picture' },
  split_screen: { zh: '分屏', en: 'split screen' },
  flashback: { zh: '闪回', en: 'flashback' },
  overlay: { zh: '叠加画面', en: 'visual overlay' },
}

/**
 * The type "none" has an empty label on purpose. It is known, so its raw name isn't shown, and
 * without a motif the block then opens with the ordinary hard cut.
 */
const TRANSITIONS: Readonly<Record<string, Wording>> = {
  none: { zh: '', en: '' },
  cut: { zh: '硬切', en: 'hard cut' },
  match_cut: { zh: '匹配剪辑', en: 'match cut' },
  dissolve: { zh: '叠化', en: 'dissolve' },
  whip_pan: { zh: '甩镜转场', en: 'whip-pan transition' },
  fade: { zh: '渐变', en: 'fade' },
}

/**
 * The keys must equal the English phrases that the second pattern in nameSpeakersOnce captures. A
 * phrase added to one and not to the other would print "undefined" in front of the line.
 */
const UNNAMED_SPEECH: Readonly<Record<string, string>> = {
  'on-screen dialogue': 'On-screen dialogue',
  'off-screen': 'Off-screen dialogue',
  'inner narration': 'Inner narration',
}

const NO_SOUND: Wording = { zh: '无额外音效。', en: 'No added sound.' }

/** The unit's prompt in the timed format, one block a segment. Without a language, in that of the unit's own words. */
export function composeStructuredShotTimeline(shot: GeneratedScriptShot, chosenLanguage?: TextLanguage): string {
  const segments = shot.timelineSegments ?? []
  // The language is judged from the words of all segments together, so that the blocks of one unit
  // don't alternate between languages. The shot's own description counts only if the segments
  // describe nothing.
  const described = segments.map(({ visualDescription }) => cleanPromptText(visualDescription))
  const language = chosenLanguage ?? promptLanguage(joinPresent(described, '\n') || cleanPromptText(shot.visualDescription))
  return segments.map((segment) => composeStructuredTimelineSegment(segment, language)).join('\n')
}

export function composeStructuredTimelineSegment(segment: Segment, language: TextLanguage): string {
  // May be undefined for a segment that was never planned. The plan's parts are then skipped and
  // the segment's own fields carry the block.
  const plan = readPresentPlan(segment)
  // A segment that starts at 0 has nothing before it to come from, so its stored transition is
  // ignored in the heading and in the handoff line.
  const transition = segment.startSeconds > 0 ? formatTimelineTransition(segment.transitionIn, language) : ''
  const chinese = language === 'zh'
  // Used when no transition is worded: the first segment opens, and any later one is a hard cut.
  const opening = segment.startSeconds > 0 ? (chinese ? '硬切' : 'Hard cut') : chinese ? '起始' : 'Opening'
  // The record type demands a value for each timeline field, while their order in the prompt comes
  // from VIDEO_TIMELINE_FIELDS. Silence and the lack of added sound are stated in words, so the
  // generator isn't left to invent speech or effects.
  const fields: Record<VideoTimelineFieldKey, string> = {
    scene: tellScene({ ...segment, directorPlan: plan }, language),
    framing: joinDistinctClauses([describeShotSize(cleanPromptText(segment.shotSize), language), plan?.composition], language),
    camera: joinPresent(
      [
        formatTimelineViewpoint(segment, language),
        formatTimelineVisualMode(segment.visualMode, language),
        cleanPromptText(segment.cameraAngle),
      ],
      chinese ? '，' : ', ',
    ),
    motion: cleanPromptText(segment.cameraMotion),
    action: joinDistinctClauses([plan?.blocking, segment.visualDescription, ...performanceTexts(readSegmentContent(segment))], language),
    speech: formatTimelineSpeech(segment, language) || VIDEO_TIMELINE_SILENCE[language],
    sound: cleanPromptText(segment.soundEffect) || NO_SOUND[language],
    lighting: cleanPromptText(segment.lightingMood),
  }
  // Prints the label even when the value is blank, so a block keeps its full set of fields. The
  // trim then only removes the space after an English colon.
  const line = (label: Wording, value: unknown) => `${label[language]}${chinese ? '：' : ': '}${cleanPromptText(value)}`.trim()
  // For lines outside the fixed fields: a blank value yields an empty string, which the join below
  // drops.
  const optionalLine = (label: Wording, value: unknown) => (cleanPromptText(value) ? line(label, value) : '')
  // The heading uses the opening word as a fallback, but the handoff line gets only a real
  // transition. A plain cut without a continuity text therefore has no handoff line.
  return joinPresent(
    [
      `${formatVideoPromptTimelineRange(segment, language)} ${transition || opening}`,
      ...VIDEO_TIMELINE_FIELDS.map((field) => line(field, fields[field.key])),
      optionalLine({ zh: '起始状态', en: 'Opening state' }, plan?.openingFrame),
      optionalLine({ zh: '结束状态', en: 'Closing state' }, plan?.closingFrame),
      optionalLine({ zh: '道具连续性', en: 'Prop continuity' }, plan?.propContinuity),
      composeSpreadsheetSourceFacts(segment.spreadsheetSource, language),
      optionalLine(HANDOFF_LABELS, joinPresent([transition, cleanPromptText(segment.continuityIn)], chinese ? '；' : '; ')),
    ],
    '\n',
  )
}

/** Where a cut plays. Its texts may still tell of the place that it was moved from. */
export function tellScene(cut: PlayedCut, language: TextLanguage): string {
  const scene = cleanPromptText(cut.directorPlan?.sceneLocation)
  const former = cleanPromptText(readFormerPlace(cut))
  // The former place is mentioned only beside a present one. With "Harbour" now and "Station"
  // before, the English text is "Harbour (in place of “Station”)", which tells a reader how to
  // take texts that still speak of the station.
  if (!scene || !former) return scene
  return language === 'zh' ? `${scene}（代替原来的“${former}”）` : `${scene} (in place of “${former}”)`
}

function formatTimelineViewpoint(segment: Segment, language: TextLanguage): string {
  const name = cleanPromptText(segment.viewpointCharacterName)
  // Only this case needs the character's name in a wording of its own. Without a name it goes on
  // to formatViewpoint, which has a general label for it, and a type without a label there ends up
  // as the objective viewpoint.
  if (segment.viewpointType === 'over_shoulder' && name) return language === 'zh' ? `${name}过肩视角` : `over ${name}'s shoulder`
  return formatViewpoint(segment, language) ?? (language === 'zh' ? '客观视角' : 'objective viewpoint')
}

function formatTimelineVisualMode(mode: string, language: TextLanguage): string {
  return VISUAL_MODES[mode]?.[language] ?? ''
}

/** A type that this version doesn't know is shown as it is. */
function formatTimelineTransition(transition: ShotTransitionBoundary | undefined, language: TextLanguage): string {
  if (!transition) return ''
  // The nullish fallback matters: it keeps the empty label of "none", where a test for truthiness
  // would print the word "none" into the prompt.
  const label = TRANSITIONS[transition.type]?.[language] ?? transition.type
  return joinPresent([label, cleanPromptText(transition.motif)], '：')
}

export function formatTimelineSpeech(segment: Segment, language: TextLanguage): string {
  // The second pass matches the exact phrases and punctuation that composeSpeech writes, so a
  // change of wording there has to be made in the patterns too.
  return nameSpeakersOnce(composeSpeech(segment, language))
}

/** Leaves out the speaker in front of a line that begins with the speaker itself: "陈伯同期对白：陈伯：走". */
export function nameSpeakersOnce(text: string): string {
  // The name is captured, and a lookahead requires the line to begin with it again, followed by an
  // optional aside in brackets and a colon. "陈伯同期对白：陈伯：走" becomes "同期对白：陈伯：走", as the lookahead
  // consumes nothing of the line. The lookbehind ties the name to the start of the text, of a line
  // or of a field value. The English pass also accepts an opening Japanese quote in place of the
  // colon.
  return text
    .replace(/(?<=^|\n|：)([^\n：:]{1,120})(同期对白|画外音|内心旁白)：(?=\1\s*(?:[(（][^()（）\n]*[)）]\s*)?[:：])/gu, '$2：')
    .replace(
      /(?<=^|\n|: )([^\n:]{1,120}) (on-screen dialogue|off-screen|inner narration): (?=\1\s*(?:[(（][^()（）\n]*[)）]\s*)?[:：「『])/gu,
      (_, _name, label: string) => `${UNNAMED_SPEECH[label]}: `,
    )
}

function composeSpeech({ dialogueOrNarration, speechMode, speakerName }: Segment, language: TextLanguage): string {
  const text = cleanPromptText(dialogueOrNarration)
  // An empty result makes the composer write its phrase for silence. The mode "none" therefore
  // discards a text that is still stored.
  if (text === '' || speechMode === 'none') return ''
  const name = cleanPromptText(speakerName)
  const chinese = language === 'zh'
  // The text is passed along with the mode because it can overrule it: a line that begins with 旁白：
  // is delivered as narration even if it is stored as dialogue.
  switch (resolveSpeechDelivery(speechMode, dialogueOrNarration)) {
    case 'offscreen_dialogue':
      return chinese
        ? `${name}画外音：${text}；说话者不入画，不执行口型。`
        : `${name ? `${name} off-screen` : 'Off-screen dialogue'}: ${text}; the speaker stays out of frame with no lip sync.`
    // The speaker's name is left out here, since narration belongs to no visible character. The
    // closing clause keeps those in the picture from mouthing it.
    case 'narration':
      return chinese ? `项目旁白：${text}；画内角色不执行口型。` : `Project narration: ${text}; visible characters do not lip-sync.`
    case 'inner_narration':
      return chinese
        ? `${name}内心旁白：${text}；画内嘴部保持闭合。`
        : `${name ? `${name} inner narration` : 'Inner narration'}: ${text}; visible mouths stay closed.`
    // Any other delivery is spoken in the picture, and only here is lip sync asked for.
    default:
      return chinese
        ? `${name}同期对白：${text}；说话者在画内自然表演并准确对口型。`
        : `${name ? `${name} on-screen dialogue` : 'On-screen dialogue'}: ${text}; natural performance with accurate lip sync.`
  }
}
