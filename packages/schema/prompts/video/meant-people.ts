import { NAME, SAYS_JA_WITHOUT_SUBJECT } from './speech-patterns'

/** Somebody whom a prompt can name. */
export interface NamedPerson {
  names: readonly string[]
  gender?: string | null | undefined
}

const PRONOUNS = new RegExp(
  `(?<female>\\b[Ss]he\\b|她(?!们)|彼女(?!たち))|(?<male>\\b[Hh]e\\b|(?<!其)他(?![们人])|彼(?![女らの]))|${SAYS_JA_WITHOUT_SUBJECT}`,
  'gu',
)
const NAMES = new RegExp(NAME, 'gu')
const TELLS_OF = [/\b(?:she|hers?)\b|她|彼女/iu, /\b(?:he|him|his)\b|(?<!其)他|彼(?!女)/iu]
const BEHIND_LINE = /[\uF8FE\uF8FF](?:と|って)?\s?$/u

/** "Ann hugs Clara." */
const UNKNOWN_NAME = /(?<=\b(?!in\b)\p{Ll}+ )(?!I\b)\p{Lu}\p{Ll}/u
/** "Ann waits. Clara comes in." */
const UNKNOWN_SUBJECT =
  /[.!?…\uF8FE]\s+(?!(?:The|An?|His|Her|Its?|S?[Hh]e|Then|Now|In|On|At|As|Behind|Outside|Camera|Close)\b)\p{Lu}\p{Ll}+ /u

/** Writes a name in the place of each "she" that can mean nobody else of whom the text has spoken until there. */
export function replacePronouns(text: string, personOf: (name: string) => NamedPerson | undefined): string {
  const pronouns = [...text.matchAll(PRONOUNS)]
  if (pronouns.length === 0) return text
  const names = [...text.matchAll(NAMES)]
  const [stranger = text.length] = [PEOPLE, UNKNOWN_NAME]
    .map((words) => text.search(words))
    .filter((index) => index >= 0)
    .sort((one, other) => one - other)
  const isOfBoth = TELLS_OF.every((gender) => gender.test(text))
  let told = ''
  let end = 0
  for (const { 0: pronoun, index, groups = {} } of pronouns) {
    const gender = groups.female ? 'female' : groups.male ? 'male' : undefined
    told += text.slice(end, index) + (index > stranger ? pronoun : (findMeant(index, gender) ?? pronoun))
    end = index + pronoun.length
  }
  return told + text.slice(end)

  function findMeant(index: number, gender: 'female' | 'male' | undefined): string | undefined {
    // Of whom no gender is known, "he" is somebody else if there is a "she" as well, and may be one who comes in with a line: "…," he says.
    const isTold = !isOfBoth && !BEHIND_LINE.test(text.slice(Math.max(0, index - 4), index))
    const canBe = (name: string) => !gender || (personOf(name)?.gender ?? (isTold && gender)) === gender
    const meant = names.filter((name) => name.index < index && canBe(name[0]))
    const latest = meant.at(-1)
    if (!latest || meant.some(([name]) => personOf(name) !== personOf(latest[0]))) return undefined
    if (UNKNOWN_SUBJECT.test(text.slice(latest.index, index))) return undefined
    return gender ? latest[0] : `${latest[0]}が`
  }
}

/**
 * Words for people, and for what lets somebody be heard from elsewhere. One too many here leaves a line without a speaker, and one too few
 * gives it to the wrong one.
 */
const EN_PEOPLE = [
  'someone|somebody|anyone|anybody|everyone|everybody|others|strangers?|people|persons?|figures?|crowds?|couples?|twins|teams?|crew|police|cops?',
  'boys?|girls?|kids?|child|children|baby|babies|teens?|lady|ladies|guys?|lads?|sons?|wife|wives|husband|bride|groom|widow|friends?|mum|mom|mama|dad|papa|gran|granny',
  'grandma|grandpa|aunt|uncle|niece|nephew|cousin|boss|chefs?|cooks?|clerks?|coach|nurses?|surgeon|vet|thief|thieves|spy|spies|kings?|queens?|princes?|monks?|nuns?',
  'priests?|judges?|captain|sergeant|lieutenant|colonel|chief|hosts?|guests?|clients?|patients?|students?|pupils?|assistants?|agents?|pilots?|guides?|servants?|merchants?',
  'peasants?|hermit|pirates?|knights?|witch|wizard|ghosts?|angels?|robots?|mr|mrs|ms|dr|waitress|actress|hostess|stewardess|mistress|princess|goddess|engineers?|volunteers?',
  String.raw`\w*(?<!\b(?:hu|ro|ger))m[ae]n|\w*(?:mother|father|sister|brother|guard|maid|folk|smith|herd)s?|(?:class|room|team|ship|in)mates?|\w{3,}(?:ista?|ician|arian)s?`,
  'voices?|(?:tele)?phones?|radio|television|tv|intercom|loudspeakers?|recording|headset|receiver|walkie-talkie',
].join('|')

/** A driver is somebody, and a river isn't. Only behind an article is such a word no verb: "the lamp flickers". */
const EN_THINGS = [
  'water|river|corner|counter|letter|paper|tower|shoulder|finger|ladder|flower|weather|winter|summer|number|copper|silver|leather|butter|dinner|supper|border|shelter',
  'computer|folder|drawer|cover|sweater|lever|center|quarter|thunder|timber|feather|power|slipper|banner|poster|sticker|theater|hammer|rudder|gutter|pepper|locker',
  'trailer|helicopter|scooter|printer|freezer|lighter|container|other|lower|upper|inner|outer|under|over|after|never|ever|her|door|floor|mirror|corridor|harbou?r|colou?r|anchor|motor|tractor',
  'elevator|radiator|generator|interior|exterior|monitor|armou?r|projector|escalator|refrigerator',
].join('|')
const EN_TRADE = String.raw`(?!(?:${EN_THINGS})s?\b)\w{3,}(?:er|or)`
const EN_ARTICLE = String.raw`(?:\b(?:the|an?|his|her|their|two|three|several|some|another)|['’]s)\s+`

const ZH_PEOPLE = [
  '(?<!一个|无|没|没有)人(?!行道|形)|[他她]们|对方|大家|谁|员|[老律厨教牧法巫]师|师[傅父]|司机|老板|掌柜|[医学先女男考新]生|[护女男战骑道武博]士|[船队市校村县院班团会店站局舰]长',
  '客(?![厅栈车房运轮])|[妈爸父爷奶哥姐弟妹叔姨婶伯婆舅嫂婴兵匠贼贩]|母(?!校)|妻|丈夫|[渔农车船樵屠大]夫|夫人|太太|小姐|姑娘|[男女妻儿孩骗王弟]子|孩|女儿|孙|兄|朋友|同[事学伴]',
  '邻居|恋人|[警军]官|警察|保[安姆]|[侍守]卫|仆|丫鬟|太监|皇|国王|公主|将军|少[年女]|老[头太汉者翁]|和尚|尼姑|[歌选水对助杀鼓舵]手|[画作专管]家|记者|[工矿]工|幽灵|机器人',
  '声音|话音|电话|手机|听筒|对讲机|[收录]音|广播|电视|喇叭',
].join('|')

const JA_PEOPLE = [
  '(?<!一)人(?!形)|誰|みんな|員|[医教牧漁猟]師|者|運転手|[歌選助相]手|[母父兄姉弟妹祖妻娘]|夫|息子|子ども|子供|友|客(?![室間])|店[主長]|[船社院校村隊市町会署駅]長|先生|[学女男]生|少[年女]',
  '[男女](?=[のがはにをと性])|赤ん坊|お(?:かあ|とう|ばあ|じい|ねえ|にい|ば|じ)さん|警[官察]|兵|僧|姫|王(?!冠)|[ァ-ヺー]+(?:ター|マン|スト|ドライバー|スタッフ|ガイド|コーチ)',
  '声(?!を)|電話|携帯|スマホ|ラジオ|テレビ|放送|無線|スピーカー',
].join('|')

const PEOPLE = new RegExp(
  String.raw`\b(?:${EN_PEOPLE})\b|${EN_ARTICLE}(?:(?:[\w-]+\s+)?${EN_TRADE}|${EN_TRADE}s)\b|${ZH_PEOPLE}|${JA_PEOPLE}`,
  'iu',
)
