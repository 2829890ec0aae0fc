import { totalReferences } from '../cloud-video-options'
import { MAX_VIDEO_DURATION_SECONDS } from '../video-models'
import type { RouteUnit } from './route-input'

/** What makes a shot hard: camera moves, sequences, action, crowds, physics, transformations, fine acting, lettering. */
const COMPLEXITY_SIGNALS = [
  /\b(?:dolly|orbit|crane|tracking shot|whip pan|handheld|one take)\b|运镜|环绕|跟拍|推镜|拉镜|一镜到底|ドリー|長回し/i,
  /\b(?:then|meanwhile|afterwards|cut to|finally)\b|然后|随后|同时|接着|切到|その後|同時に/i,
  /\b(?:fight|chase|battle|danc|leap|stunt)\w*|打斗|追逐|战斗|舞蹈|翻滚|戦闘|追跡|ダンス/i,
  /\b(?:crowd|army|several people|group of)\b|人群|众人|多人|群像|群衆/i,
  /\b(?:explo[ds]|shatter|splash|collaps|particle)\w*|爆炸|碎裂|飞溅|坍塌|粒子|爆発/i,
  /\b(?:transform|morph|slow motion|time-?lapse)\w*|变身|变形|慢动作|延时|変身|スローモーション/i,
  /\b(?:lip[- ]?sync|micro-?expression|tears|fingers)\b|口型|微表情|流泪|手指|涙/i,
  /\b(?:lettering|signboard|logo|handwriting)\b|文字|招牌|字迹|看板/i,
]

const SOUND =
  /\b(?:sounds?|audio|music|sings?|singing|says?|shouts?|whispers?|dialogue|voice-?over|narration)\b|音效|声音|配乐|音乐|台词|对白|旁白|唱|効果音|音楽|セリフ|ナレーション/i

/** From 0 to 5. */
function analyzeVideoPromptComplexity(prompt = ''): number {
  const text = prompt.trim()
  const clauses = text.split(/[。！？!?；;\n]+/).filter((clause) => clause.trim() !== '').length
  const signals = COMPLEXITY_SIGNALS.filter((signal) => signal.test(text)).length
  return countTrue(text.length >= 100 || clauses >= 3, text.length >= 240 || clauses >= 5, signals >= 2, signals >= 4, signals >= 6)
}

/** From 0 to 8. */
export function analyzeVideoAutoComplexity(unit: RouteUnit): number {
  const total = totalReferences(unit.counts)
  const hard = countTrue(isLong(unit), unit.counts.video > 0, hasSeveralBeats(unit))
  return Math.min(8, analyzeVideoPromptComplexity(unit.prompt) + 2 * hard + countTrue(total >= 4, total >= 8, hasSpeech(unit)))
}

export function asksForNativeSound({ prompt = '', speakingCharacterCount = 0 }: RouteUnit): boolean {
  return speakingCharacterCount > 0 || SOUND.test(prompt)
}

export const isLong = ({ durationSeconds }: RouteUnit) => durationSeconds > MAX_VIDEO_DURATION_SECONDS
export const hasSeveralBeats = ({ timelineSegmentCount = 1 }: RouteUnit) => timelineSegmentCount > 1
export const hasSpeech = ({ counts, speakingCharacterCount = 0 }: RouteUnit) => counts.audio > 0 || speakingCharacterCount > 0

const countTrue = (...conditions: boolean[]) => conditions.filter(Boolean).length
