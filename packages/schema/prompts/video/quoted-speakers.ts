import { maskQuotedDialogue } from '../../production/voices/dialogue'
import { type AssetNameRange, findNonOverlappingAssetNames } from '../mentions/asset-name-search'
import { findQuotedPassages } from '../quoted-passages'
import { isWrittenSomewhere } from '../untold-lines'

/** "Called" tells a name, "reads" a sign, and "thinks" what nobody hears. */
const SPEAKS =
  '(?:says?|said|asks?|asked|repl(?:y|ies|ied)|answer(?:s|ed)?|whisper(?:s|ed)?|shout(?:s|ed)?|yell(?:s|ed)?|mutter(?:s|ed)?|murmur(?:s|ed)?|cr(?:y|ies|ied)|add(?:s|ed)?|continue[sd]?)'
const SPEAKS_ZH = '(?:(?<!心[里中裡])[说說]|[喊问問叫]|低[语語]|嘀咕|回?答|回[应應])[着著了道]?(?:一[声聲句])?'
const SPEAKS_JA = '(?:言|い[いうっ]|叫|さけ|答|こた|囁|ささや|呟|つぶや|尋|たず|聞|告|話|呼|続け)'

const BEFORE_LINE = new RegExp(
  `(?:(?<!\\b(?:that|which|sign|note|letter)\\s)\\b${SPEAKS}\\b(?:[^\\n,:]{0,40}[,:])?|\\b(?:calls?(?: out)?|saying)\\s*[,:]|${SPEAKS_ZH}\\s*[,，:：]?|${SPEAKS_JA}[^\\s。、]{0,4}[:：])\\s*$`,
  'iu',
)
/** "Ann sighs: …" is said as well, unless the words before tell that it is thought or written. */
const COLON = /[:：]\s*$/u
const UNSPOKEN =
  /\b(?:think|thought|wonder|imagine|remember|read|writ|wrote|letter|message|text|note|screen|page|title|subtitle|caption|banner|placard|poster|listen|(?:hears?|heard|types?|typed|paints?|painted)\b)|[想听聽读讀写寫信]|心[里中裡]|消息|短信|屏幕|字幕|横幅|牌子|思|読|書|メッセージ|画面/iu
const SENTENCE_MARK = /[,.!?…，。！？、]/u
const BEHIND_LINE = new RegExp(`^\\s*(?:\\p{L}+ly\\s+)?${SPEAKS}\\b`, 'iu')
const PRONOUN_BEHIND_LINE = new RegExp(`^\\s*(?:(?:she|he)\\s+(?:\\p{L}+ly\\s+)?${SPEAKS}|${SPEAKS}\\s+(?:she|he))\\b`, 'iu')
const BETWEEN_LINE_AND_NAME = new RegExp(`^\\s*(?:${SPEAKS}\\s+)?(?:the\\s+)?[@＠]?$`, 'iu')
/** "「行こう」という声" is what somebody hears. */
const BEHIND_JAPANESE_LINE = new RegExp(`^\\s*(?!と[言い]う\\p{Script=Han})(?:と|って)[^。「」]{0,16}?${SPEAKS_JA}`, 'u')
/** "「行こう」とレンが言う": whoever stands before the line says nothing. */
const JAPANESE_SPEAKER_BEHIND = new RegExp(`^\\s*(?:と|って)、?(?!彼)(?:(?!${SPEAKS_JA})[^。「」]){1,12}?(?:が(?!ら)|は)`, 'u')

const NOTE = '\\s*(?:[(（][^()（）]{1,80}[)）]\\s*)?'
const LABEL = new RegExp(`^${NOTE}[:：]\\s*$`, 'u')
const JAPANESE_LABEL = new RegExp(`^${NOTE}$`, 'u')
const JAPANESE_SUBJECT = new RegExp(`^${NOTE}[がはも]`, 'u')

/** Somebody whom the speaker turns to, or whose things they hold. */
const BEFORE_OBJECT =
  /(?:\b(?:to|at|towards?|with|for|of|from|by|behind|beside|near|past|over|under|above|below|facing|tells?|asks?|sees?|hugs?|about)\s+(?:the\s+)?|[对對向跟朝给給和与與着著到把被让讓])[@＠]?$/iu
/** "Ann hears …", unless she "hears it and says". */
const BEHIND_OBJECT =
  /^(?:['’]s?\b|\s*的|\s*[をにへの]|\s+(?:hears?|heard|listens?|listened)\b(?!.*(?:,|\b(?:and|then|but)\b))|\s*[听聽](?![完了后後罢]|.*[，,]))/u
const CLAUSE_START = '(?:^|[,，、:：]|\\b(?:while|as|and|but|then|when)\\s)\\s*'
const BEGINS_CLAUSE = new RegExp(`${CLAUSE_START}(?:the\\s+)?[@＠]?$`, 'iu')
const PRONOUN_SPEAKS = new RegExp(`${CLAUSE_START}(?:(?:she|he)\\b|[她他]|彼女?[はが])`, 'iu')

const SENTENCE_END = /[.!?。！？;；\n]/u

/** The rest of the sentence on both sides of a quotation. */
interface Line {
  before: string
  after: string
  /** Whether the words before it let somebody say it. */
  isIntroduced: boolean
}

/**
 * Those of the names whose bearers say something that the prompt quotes, in the order in which they speak. Nobody speaks a sign, a title or
 * a thought, and whoever is only spoken to says nothing.
 */
export function findQuotedSpeakers(prompt: string, names: readonly string[]): string[] {
  const passages = findQuotedPassages(prompt, 'double').filter(({ text }) => /\p{L}/u.test(text))
  const speakers = passages.flatMap(({ start, end, text }, at) => {
    const before = prompt
      .slice(passages[at - 1]?.end ?? 0, start)
      .split(SENTENCE_END)
      .at(-1)!
    const [after = ''] = prompt.slice(end, passages[at + 1]?.start).split(SENTENCE_END)
    if (isWrittenSomewhere(before, after)) return []
    const isIntroduced = BEFORE_LINE.test(before) || (COLON.test(before) && SENTENCE_MARK.test(text) && !UNSPOKEN.test(before))
    const speaker = findNamedSpeaker({ before, after, isIntroduced, isJapanese: prompt.charAt(start) === '「' }, names)
    if (speaker !== undefined || !isSpokenByLatest({ before, after, isIntroduced })) return speaker || []
    const sentences = maskQuotedDialogue(prompt.slice(0, start - before.length), '').split(SENTENCE_END)
    const latest = findNames(sentences.findLast((sentence) => sentence.trim() !== '') ?? '', names)
    return latest.length === 1 ? latest[0]!.label : []
  })
  return [...new Set(speakers)]
}

const findNames = (text: string, names: readonly string[]) =>
  findNonOverlappingAssetNames(text, names).toSorted((first, second) => first.start - second.start)

/** Nothing where the sentence names nobody who speaks, and an empty name where it can't be told who does. */
function findNamedSpeaker({ before, after, isIntroduced, isJapanese }: Line & { isJapanese: boolean }, names: readonly string[]) {
  const named = findNames(before, names).filter(({ start }) => !BEFORE_OBJECT.test(before.slice(0, start)))
  const findWith = (pattern: RegExp) => named.findLast(({ end }) => pattern.test(before.slice(end)))
  const labelled = findWith(LABEL) ?? (isJapanese ? findWith(JAPANESE_LABEL) : undefined)
  if (labelled) return labelled.label
  if (JAPANESE_SPEAKER_BEHIND.test(after)) {
    const isSubject = ({ start, end }: AssetNameRange) =>
      /^\s*(?:と|って)、?$/u.test(after.slice(0, start)) && /^[がは]/u.test(after.slice(end))
    return findNames(after, names).find(isSubject)?.label
  }
  if (BEHIND_JAPANESE_LINE.test(after)) return findWith(JAPANESE_SUBJECT)?.label
  if (!isIntroduced) return findNames(after, names).find((name) => isToldBehind(after, name))?.label
  const all = findNames(before, names)
  // Of two people, "she" can be either.
  if (all.length > 1 && PRONOUN_SPEAKS.test(before.slice(all.at(-1)!.end))) return ''
  const subjects = named.filter(({ end }) => !BEHIND_OBJECT.test(before.slice(end)))
  return (subjects.findLast(({ start }) => BEGINS_CLAUSE.test(before.slice(0, start))) ?? subjects[0])?.label
}

/** "Ann says" or "says Ann". */
function isToldBehind(after: string, { start, end }: AssetNameRange): boolean {
  const between = after.slice(0, start)
  return BETWEEN_LINE_AND_NAME.test(between) && (BEHIND_LINE.test(between) || BEHIND_LINE.test(after.slice(end)))
}

/** Whether the speaker is whom the sentence before names: "She says", or in Japanese nobody at all. */
function isSpokenByLatest({ before, after, isIntroduced }: Line): boolean {
  if (JAPANESE_SPEAKER_BEHIND.test(after)) return false
  if (BEHIND_JAPANESE_LINE.test(after)) return before.trim() === '' || PRONOUN_SPEAKS.test(before)
  return isIntroduced ? PRONOUN_SPEAKS.test(before) : PRONOUN_BEHIND_LINE.test(after)
}
