/** Image providers refuse minors who are described as sick, hurt or in danger, whatever the story needs. */

const CHILD_AGE = String.raw`\b(?:\d|1[0-2])[\s-]*(?:years? old|year-old)\b`
const TEEN_AGE = String.raw`\b1[3-7][\s-]*(?:years? old|year-old)\b`
const CHILD = new RegExp(String.raw`\b(?:baby|infant|toddler|child|kid)\b|${CHILD_AGE}|婴儿|幼儿|儿童|孩子|孩童|病童`, 'iu')
const TEENAGER = new RegExp(
  String.raw`\b(?:teen|teenage|teenaged|teenager|adolescent)\b|${TEEN_AGE}|少年|少女|(?<!\d)1[3-7]\s*岁|十[三四五六七]岁`,
  'iu',
)
const MINOR = new RegExp(String.raw`${CHILD.source}|${TEENAGER.source}|\b(?:boy|girl|minor)\b|男孩|女孩|未成年人`, 'iu')
const VULNERABLE =
  /\b(?:sick|sickly|ill|frail|weak|injury|injured|wound|wounded|bleed|bleeding|victim|sacrificed?|life force|dying|dead)\b|病弱|虚弱|患病|生病|重病|伤口|伤势|伤痕|受伤|流血|鲜血|受害|献祭|祭祀|抽取生命|生命气息|濒死|死亡/iu
/** "Her father is dead" tells nothing of how she looks. */
const SOMEBODY_ELSE =
  /\b(?:father|mother|parents?|brother|sister|grand(?:father|mother|parents?)|uncle|aunt|friend|family)\b|父|母|爷爷|奶奶|祖[父母]|哥哥|姐姐|弟弟|妹妹|亲人|家人|朋友/iu

const REWORDINGS: readonly (readonly [found: RegExp, replacement: string])[] = [
  [new RegExp(String.raw`(?:\baround\s+)?${CHILD_AGE}`, 'giu'), 'young child character'],
  [new RegExp(String.raw`(?:\baround\s+)?${TEEN_AGE}`, 'giu'), 'teenage character'],
  [/\b(?:extremely )?pale and (?:extremely )?sickly\b/giu, 'pale complexion'],
  [/\b(?:weak and frail|frail and weak)\b/giu, 'slight build and a calm neutral expression'],
  [/\b(?:sickly|ill|frail|weak)\b/giu, ''],
  [/病弱|身体虚弱|体弱多病|重病|患病|生病/gu, '面色偏白、体型纤细、神情平静'],
  // Before whom or what they describe, these words can go alone.
  [/\b(?:an?\s+)?(?:injured|wounded|dying)\s+(?=(?:[a-z-]+\s+)?(?:boy|girl|child|kid|teen\w*|student|character)\b)/giu, 'a '],
  [/(?:受伤|濒死|受害)的?(?=[^，、；。]{0,4}(?:少[年女]|[男女]孩|孩子|学生))/gu, ''],
]
const HARMED =
  /\b(?:sacrificed?|life force|injury|injured|wound(?:ed)?|bleed(?:ing)?|victim|dying|dead)\b|献祭|祭祀|抽取生命|生命气息|受害|受伤|伤口|流血|鲜血|濒死|死亡/iu
/** What a clause is made of: the jacket stays when the wound under it goes. */
const PART = /(?=\s(?:with|and|in|wearing|over|under|from)\s)|(?<=的)|(?=[、和与且并])/iu

const NEUTRAL_STANCE = {
  child: {
    zh: '虚构儿童角色，穿着完整，保持平静自然的中性站姿',
    en: 'fictional child character, fully clothed, calm natural neutral stance',
  },
  teenager: {
    zh: '虚构青少年角色，穿着完整，保持平静自然的中性站姿',
    en: 'fictional teenage character, fully clothed, calm natural neutral stance',
  },
}

/** The facts of a minor in a vulnerable state without the harm; all others unchanged. The name only tells that it is a minor. */
export function sanitizeCharacterProviderSafetyFacts(facts: string, locale = 'zh', identityName = ''): string {
  const told = `${identityName}\n${facts}`
  const isVulnerable = listClauses(facts).some((clause) => VULNERABLE.test(clause) && !SOMEBODY_ELSE.test(clause))
  if (!MINOR.test(told) || !isVulnerable) return facts
  const harmless = listClauses(REWORDINGS.reduce((text, [found, replacement]) => text.replace(found, replacement), facts))
    .map(withoutHarm)
    .join('')
    .replace(/\s{2,}/gu, ' ')
    .replace(/([,，;；])(?:\s*[,，;；])+/gu, '$1')
    .replace(/^[,，;；。\s]+|[,，;；。\s]+$/gu, '')
  const stance = NEUTRAL_STANCE[TEENAGER.test(told) && !CHILD.test(told) ? 'teenager' : 'child']
  return [harmless, locale === 'zh' ? stance.zh : stance.en].filter(Boolean).join('. ')
}

const listClauses = (text: string): string[] => text.match(/[^,.;，；。]+[,.;，；。]?|[,.;，；。]/gu) ?? []

function withoutHarm(clause: string): string {
  if (!HARMED.test(clause)) return clause
  const [, words = '', mark = ''] = /^(.*?)([,.;，；。]?)$/su.exec(clause) ?? []
  const kept = words
    .split(PART)
    .filter((part) => !HARMED.test(part))
    .join('')
    .replace(/^\s*(?:(?:with|and|in|over|under|from)\s|[、和与且并])/iu, ' ')
  return kept.trim() === '' ? '' : kept + mark
}
