import { isOneOf, readString, toRecord, type JsonRecord } from '../../record-reading'
import { arePeople, isGroup } from '../../records/character-subject-form'
import type { VoiceGender } from './voice-catalogue'

interface DescribedCharacter {
  name: string
  gender?: string | null
  dna?: JsonRecord | null
}

const NON_HUMAN_SUBJECT_PATTERN =
  /猫咪|小猫|幼猫|奶猫|野猫|狸猫|小狗|幼犬|奶狗|猎犬|犬类|幼崽|幼兽|野兽|走兽|飞禽|鸟儿|飞鸟|恶龙|巨龙|狐狸|狼群|老虎|狮子|狗熊|兔子|老鼠|松鼠|猴子|蟒蛇|乌龟|螃蟹|昆虫|妖兽|异兽|神兽|kitten|puppy|\b(?:cub|cat|dog|bird|creature|beast|animal|fox|wolf|dragon|canine|feline)\b/i

/** Chinese and Japanese, as all lists here. What a name ends with when it calls a person by family or rank. */
const NAME_SUFFIXES: Record<VoiceGender, string[]> = {
  female: [
    ...'妇人 农妇 老妇 老太太 婆婆 奶奶 祖母 王后 皇后 贵妃 公主 小姐 姑娘 阿姨 婶 嫂 姐 妹 妈 母亲 妻子'.split(' '),
    ...'母 姉 娘 妻 嫁 姫 嬢 婆 老女 老婦 婦人 夫人 王女 女将 巫女 魔女 女医 看護婦 女房 奥さん 奥様 奥方 の女 おかみ'.split(' '),
  ],
  male: [
    ...'老翁 老汉 爷爷 祖父 公子 郎君 少爷 和尚 僧人 高僧 太监 大叔 叔 伯 哥 弟 爸 父亲 丈夫'.split(' '),
    ...'父 兄 爺 息子 王子 旦那 亭主 殿様 坊や 坊ちゃん 坊っちゃん 坊主 親父 の男 大男 太郎 次郎 三郎'.split(' '),
  ],
}

/** In front of these a Japanese name says who somebody is in the family: お母さん, 兄ちゃん, 父上. */
const POLITE_ENDING = /(?:さん|ちゃん|さま|様|上)$/u

/** Family words in kana: おじいさん, 源じい, すずのおかあさん. But さとうさん is Mr or Mrs Satō. */
const KANA_SUFFIXES: Record<VoiceGender, RegExp> = {
  female: /(?:ばあ|(?<=^|\P{Script=Hiragana}|の)お?(?:ばあ|かあ|っか|ねえ|おば)(?:さん|ちゃん|さま|様))$/u,
  male: /(?:じい|とっつぁん|(?<=^|\P{Script=Hiragana}|の)お?(?:じい|とう|にい|おじ)(?:さん|ちゃん|さま|様))$/u,
}

const GENDER_WORDS: Record<VoiceGender, RegExp> = {
  female:
    /女性|女子|女人|女孩|女童|少女|姑娘|女士|小姐|女王|公主|女主|女の[子人]|女児|彼女|\b(?:woman|girl|female|queen|princess|actress|heroine|she|her|hers)\b/i,
  male: /男性|男子|男人|男孩|男童|男生|男士|少年(?!女)|青年男|青年才俊|男主|胡须|胡子|络腮胡|男の[子人]|男児|ひげ|髭|彼(?=[はがもをに])|\b(?:man|boy|male|king|prince|actor|swordsman|hero|he|him|his|beard|mustache|moustache)\b/i,
}

/** Roles that tell a gender where nothing else does. */
const ROLE_WORDS: Record<VoiceGender, RegExp> = {
  female: /王后|皇后|贵妃|老太太|老妇人|奶奶|お(?:ばあ|かあ|ねえ|母|婆|姉)(?:さん|ちゃん|様)|母親/,
  male: /士子|书生|公子|郎君|少爷|僧人|和尚|高僧|太监|老翁|老汉|大叔|爷爷|お(?:じい|とう|にい|父|爺|兄)(?:さん|ちゃん|様)|父親|\bmonk\b|(?:young|teenage|teen|\b1[3-9]-year-old)\s+(?:chinese\s+)?scholar\b/i,
}

/** "His neighbour" tells of somebody else whether it is a man, and "her red hair" of the character. */
const WHOSE = /^\s*(?:(?:his|her)\b|彼女の)/iu
const OWN_FEATURE =
  /^\s*(?:(?:his|her) (?:(?!(?:with|and|who|whose|of|in|on)\b)[\w-]+,? ){0,3}(?:hair|eyes|eyebrows|face|features|skin|cheeks|lips|smile|hands|build|figure|posture|voice|expression|clothes|clothing|outfit|coat|dress|jacket|shirt|uniform|hat|scarf)\b|彼女の[^、。の]{0,6}(?:髪|目|瞳|顔|肌|頬|唇|声|表情|服|着物|姿))/iu

/** The gender that is given, or told by the character's name and descriptions; never guessed for a non-human subject or a group. */
export function inferCharacterVoiceGender(character: DescribedCharacter): VoiceGender | undefined {
  const given = [character.gender, toRecord(character.dna).gender].find((gender) => isOneOf(['male', 'female'], gender))
  if (given !== undefined) return given as VoiceGender
  if (isGroup(character.dna) || subjectLooksNonHuman(character)) return undefined
  return (
    inferCharacterNameGender(character.name) ??
    descriptionsOf(character.dna)
      .map((text) => inferExplicitVoiceGender(OWN_FEATURE.test(text) ? text : text.replace(WHOSE, '')))
      .find((gender) => gender !== undefined)
  )
}

export function subjectLooksNonHuman({ name, dna }: DescribedCharacter): boolean {
  const subjectForm = readString(dna, 'subjectForm')
  // A human who is described with "her dog" stays human.
  if (arePeople(subjectForm)) return false
  if (subjectForm !== undefined && subjectForm !== 'unknown') return true
  return [name, ...descriptionsOf(dna)].some((text) => NON_HUMAN_SUBJECT_PATTERN.test(text))
}

function inferCharacterNameGender(name: string): VoiceGender | undefined {
  const normalized = name.normalize('NFKC').trim().toLowerCase()
  const plain = normalized.replace(POLITE_ENDING, '')
  const endsWith = (gender: VoiceGender) =>
    NAME_SUFFIXES[gender].some((suffix) => normalized.endsWith(suffix) || plain.endsWith(suffix)) || KANA_SUFFIXES[gender].test(normalized)
  return onlyOne(endsWith('female'), endsWith('male')) ?? inferExplicitVoiceGender(normalized)
}

export function inferExplicitVoiceGender(text: string): VoiceGender | undefined {
  const female = GENDER_WORDS.female.test(text)
  const male = GENDER_WORDS.male.test(text)
  return female || male ? onlyOne(female, male) : onlyOne(ROLE_WORDS.female.test(text), ROLE_WORDS.male.test(text))
}

function onlyOne(female: boolean, male: boolean): VoiceGender | undefined {
  if (female === male) return undefined
  return female ? 'female' : 'male'
}

function descriptionsOf(dna: JsonRecord | null | undefined): string[] {
  const { profile, visualDescription, imagePrompt } = toRecord(dna)
  return [profile, visualDescription, imagePrompt].filter((text) => typeof text === 'string')
}
