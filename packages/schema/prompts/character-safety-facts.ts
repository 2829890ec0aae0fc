/** Image providers refuse children who are described as sick, hurt or in danger, whatever the story needs. */

const MINOR_AGE = String.raw`\b(?:\d|1[0-7])[\s-]*(?:years? old|year-old)\b`
const MINOR = new RegExp(
  String.raw`\b(?:baby|infant|toddler|child|boy|girl|minor|kid)\b|${MINOR_AGE}|婴儿|幼儿|儿童|孩子|孩童|男孩|女孩|少年|少女|未成年人|病童`,
  'iu',
)
const VULNERABLE =
  /\b(?:sick|sickly|ill|frail|weak|injury|injured|wound|wounded|bleed|bleeding|victim|sacrificed?|life force|dying|dead)\b|病弱|虚弱|患病|生病|重病|伤口|伤势|伤痕|受伤|流血|鲜血|受害|献祭|祭祀|抽取生命|生命气息|濒死|死亡/iu

const REWORDINGS: readonly (readonly [found: RegExp, replacement: string])[] = [
  [new RegExp(String.raw`(?:\baround\s+)?${MINOR_AGE}`, 'giu'), 'young child character'],
  [/\b(?:extremely )?pale and (?:extremely )?sickly\b/giu, 'pale complexion'],
  [/\b(?:weak and frail|frail and weak)\b/giu, 'slight build and a calm neutral expression'],
  [/\b(?:sickly|ill|frail|weak)\b/giu, ''],
  [/病弱|身体虚弱|体弱多病|重病|患病|生病/gu, '面色偏白、体型纤细、神情平静'],
]
const HARMED =
  /\b(?:sacrificed?|life force|injury|injured|wound(?:ed)?|bleed(?:ing)?|victim|dying|dead)\b|献祭|祭祀|抽取生命|生命气息|受害|受伤|伤口|流血|鲜血|濒死|死亡/iu

const NEUTRAL_CHILD = {
  zh: '虚构儿童角色，穿着完整，保持平静自然的中性站姿',
  en: 'fictional child character, fully clothed, calm natural neutral stance',
}

/** The facts of a child in a vulnerable state, reworded; all others unchanged. The name only tells that it is a child. */
export function sanitizeCharacterProviderSafetyFacts(facts: string, locale = 'zh', identityName = ''): string {
  if (!MINOR.test(`${identityName}\n${facts}`) || !VULNERABLE.test(facts)) return facts
  const clauses = REWORDINGS.reduce((text, [found, replacement]) => text.replace(found, replacement), facts).match(
    /[^,.;，；。]*[,.;，；。]?/gu,
  )
  const harmless = (clauses ?? [])
    .filter((clause) => !HARMED.test(clause))
    .join('')
    .replace(/\s{2,}/gu, ' ')
    .replace(/([,，;；])(?:\s*[,，;；])+/gu, '$1')
    .replace(/^[,，;；。\s]+|[,，;；。\s]+$/gu, '')
  return [harmless, locale === 'zh' ? NEUTRAL_CHILD.zh : NEUTRAL_CHILD.en].filter(Boolean).join('. ')
}
