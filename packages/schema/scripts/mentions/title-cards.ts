import type { GeneratedScriptAsset } from '../../production/generated-script'
import { normalizeForMatch } from '../../prompts/mentions/asset-name-search'
import { findQuotedPassages } from '../../prompts/quoted-passages'
import { extractPlainNamedAssetIds, type MentionCandidate } from './mention-candidates'

const CARD =
  /^(?:an? )?(?:plain )?black card\b|\b(?:title|end|credits?|chapter|intertitle) cards?\b|\bintertitle\b|(?:片名|标题|片头|片尾|字幕|题字)卡|(?:タイトル|字幕)カード/iu
/** "The white ground" and "against black clouds" belong to a scene. */
const PLAIN_GROUND =
  /(?<!\b(?:the|his|her|its|their) )\b(?:black|white|plain|blank) (?:\p{L}+ )?(?:screen|background|backdrop|ground)\b|\b(?:on|over|against) (?:(?:pure|solid|plain) )?black\b(?! (?!(?:and|as|in|while|with)\b)\p{L})|[黑白]色?的?(?:底(?![木石布]|的?[^，。]{0,2}牌)|屏|场|幕|背景)|黒(?:地|バック|画面|背景|い(?:画面|背景|地))/iu
const LETTERING = /\b(?:titles?|letters|lettering|text|words|caption|credits)\b|[字題题]|片名|标题|剧终|片尾|タイトル|テロップ|クレジット/iu
/** What a quoted title follows. */
const BEFORE_TITLE = /(?:片名|标题|剧名|[题題]名|タイトル|\btitles?)(?:是|为|は|[:：,，]| (?:reads|says|of the film|card))?\s*$/iu

/** Letters on a plain ground, as a film's title. Its first sentence tells it: further on, something in a scene may have such a ground. */
export function isTitleCard(frame: string): boolean {
  const [opening = ''] = frame.trim().split(/[.。!！?？\n]/u)
  const isCard = CARD.test(opening) || /^《[^》]*》$/u.test(frame.trim())
  return isCard || (PLAIN_GROUND.test(opening) && (LETTERING.test(frame) || withoutWrittenWords(frame) !== frame))
}

/** What stands in quotation marks, or behind a colon. */
function withoutWrittenWords(frame: string): string {
  const passages = findQuotedPassages(frame)
  const rest = passages.reduceRight((text, { start, end }) => `${text.slice(0, start)} ${text.slice(end)}`, frame)
  return rest.replace(/《[^》]*》|[:：].*/gu, ' ')
}

/** Without a title that is written over a picture, and whatever else is read or said there. An inn may be called "Moon Harbour". */
function withoutQuotedWords(frame: string, candidates: readonly MentionCandidate[]): string {
  const passages = findQuotedPassages(frame.replaceAll('《', '“').replaceAll('》', '”'))
  const isName = (words: string) => candidates.some(({ name }) => normalizeForMatch(name) === normalizeForMatch(words))
  const isWholeFrame = (start: number, end: number) => frame.slice(0, start).trim() + frame.slice(end).trim() === ''
  const titles = passages.filter(
    ({ start, end, text }) => BEFORE_TITLE.test(frame.slice(0, start)) || !(isName(text) || isWholeFrame(start, end)),
  )
  return titles.reduceRight((text, { start, end }) => `${text.slice(0, start)} ${text.slice(end)}`, frame)
}

/**
 * The assets that a title only names. On a card of its own it plays in no place, and shows nobody of whom it is written. Where somebody is seen
 * beside it, a place that isn't written there is where they are.
 */
export function listWrittenOnCard(frame: string, candidates: readonly MentionCandidate[]): GeneratedScriptAsset[] {
  const isCard = isTitleCard(frame)
  const seen = isCard ? withoutWrittenWords(frame) : withoutQuotedWords(frame, candidates)
  if (!isCard && seen === frame) return []
  const seenIds = extractPlainNamedAssetIds(seen, candidates)
  const assets = new Map(candidates.map(({ id, asset }) => [id, asset]))
  const named = extractPlainNamedAssetIds(frame, candidates).flatMap((id) => assets.get(id) ?? [])
  const isEmptyCard = isCard && !seenIds.some((id) => assets.get(id)?.kind === 'character')
  return named.filter(({ id, kind }) => (isEmptyCard && kind === 'scene') || !seenIds.includes(id))
}
