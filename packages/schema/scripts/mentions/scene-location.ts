import { normalizeForMatch } from '../../prompts/mentions/asset-name-search'

const listWordsOf = (words: string) => words.trim().split(/\s+/u)

/** Rooms and grounds are places of their own, which a picture of the building or the town doesn't show. */
const AREAS = listWordsOf(`
  正殿 偏殿 大殿 前殿 后殿 殿内 前院 后院 庭院 院子 花园 菜园 山门 门厅 门廊 走廊 过道 楼梯 楼上 阁楼 阳台 露台 天台 屋顶 地下 地窖 堂屋 里屋 仓库 马厩
  洗手间 卫生间 车内 广场 山路 道路 街道 街巷 巷口 桥面 码头 站台 洞穴 云端 低空 结界 灵堂 墓地
  部屋 台所 居間 客間 座敷 土間 玄関 廊下 縁側 階段 二階 屋上 屋根裏 中庭 裏庭 庭園 納屋 路地 通り 広場 キッチン リビング ロビー ベランダ`)
/** In front of a kitchen's door one is outside again. */
const ROOM = /[房室厅舱](?![门外前])/u
const AREA_WORDS = new Set(
  listWordsOf(`
  hall hallway interior kitchen parlour parlor study library nursery pantry office lobby landing attic loft cellar basement corridor stair staircase
  stairwell roof rooftop balcony terrace porch veranda garden gate garage barn stable shed road street lane alley bridge plaza square platform pier
  underground cave cloud sky cockpit cabin deck compartment ward cell vault vestry`),
)

/** What stands behind them tells where a place lies, or when. */
const PREPOSITIONS = new Set(
  listWordsOf(`
  above across after against along among around at before behind below beneath beside between beyond by during facing for from in inside near next of
  off on opposite outside over overlooking past through to toward towards under with without`),
)

/** Whether the world's scene of that name can stand for a shot's location. "Salt Street, at night" can be "Salt Street". */
export function isSceneAssetCompatibleWithLocation(location: string | null | undefined, sceneName: string): boolean {
  if (!namesPlace(location ?? '')) return true
  const place = readPlace(location ?? '')
  const scene = stripCollisionSuffix(sceneName)
  if (normalizeForMatch(place) === '' || normalizeForMatch(scene) === '') return true
  if (isCalledAsLocation(location ?? '', scene)) return true
  return isInWords(place) ? isPlaceInWords(listWords(place), listWords(scene)) : isPlaceWithoutBlanks(place, scene)
}

/** Whether the shot's location has the whole name, and not only a part of it, or more. "Kitchen, Hill House" is the "Hill House kitchen". */
export function isCalledAsLocation(location: string, sceneName: string): boolean {
  const [first = '', second = ''] = listClauses(location)
  const key = keyOfPlace(stripCollisionSuffix(sceneName))
  return key !== '' && [readPlace(location), second + first].some((place) => keyOfPlace(place) === key)
}

/** The "sitting-room of the hut" is the "hut's sitting-room" and the "hut sitting-room", and "小屋の中の居間" is "小屋の居間". */
function keyOfPlace(name: string): string {
  if (!isInWords(name)) return normalizeForMatch(name.replace(/(?:里面?|[内中])的|の中の|にある|[的の]/gu, ''))
  return normalizeForMatch(leadWithWhole(listWords(name.replace(/['’]s(?!\p{L})/giu, ''))).join(' '))
}

function leadWithWhole(words: readonly string[]): readonly string[] {
  const at = words.findIndex((word) => ['of', 'in', 'inside'].includes(word))
  return at > 0 && at < words.length - 1 ? [...leadWithWhole(words.slice(at + 1)), ...words.slice(0, at)] : words
}

/** English says first what the place is, and then where: the inn isn't the "street in front of the inn". */
function isPlaceInWords(place: readonly string[], scene: readonly string[]): boolean {
  const start = place.findIndex((_, position) => scene.every((word, offset) => place[position + offset] === word))
  // Whose it is, or what it is like, may stand in front of it: "lighthouse kitchen".
  if (start < 0 || place.slice(0, start).some((word) => PREPOSITIONS.has(word))) return false
  const rest = place.slice(start + scene.length)
  const end = rest.findIndex((word) => PREPOSITIONS.has(word))
  return !rest.slice(0, end < 0 ? rest.length : end).some(isAreaWord)
}

/** Chinese and Japanese say last what the place is: "外婆家的老屋厨房" is "老屋的厨房". */
function isPlaceWithoutBlanks(place: string, scene: string): boolean {
  const [, behind = ''] = place.split(scene)
  if (BESIDE.test(behind)) return place.endsWith(scene)
  const [whole, part] = [place, scene].map((name) => normalizeForMatch(name).replaceAll(/[的の]/gu, '')) as [string, string]
  return whole.endsWith(part) || (whole.startsWith(part) && !namesArea(whole.slice(part.length)))
}

/** "灯台の下の浜" and "灯塔下的海滩" are beaches, and "橋の上" is the bridge. */
const BESIDE = /^[的の]?[上下前后後里裏横隣旁对向左右外][\p{Script=Han}\p{Script=Hiragana}]{0,2}[的の](?=.)/u

const namesArea = (text: string) => ROOM.test(text) || AREAS.some((area) => text.includes(area))
const isAreaWord = (word: string) => /(?:room|yard)s?$/u.test(word) || AREA_WORDS.has(word.replace(/s$/u, ''))
const isInWords = (name: string) => !/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(name)
const withoutArticle = (name: string) => name.replace(/^\s*the\s+/iu, '')

function listWords(name: string): string[] {
  const words =
    name
      .normalize('NFKC')
      .toLowerCase()
      .replaceAll(/['’]/gu, '')
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  return words.filter((word) => !['the', 'a', 'an'].includes(word))
}

/** Storyboards write "Interior, furnished flat, morning", of which the place is the second clause. */
const INSIDE_OR_OUTSIDE =
  /^\s*(?:(?:室内|室外|屋内|屋外|interior|exterior|indoors?|outdoors?|int\.?|ext\.?)(?:\s*[/／]\s*(?:室内|室外|interior|exterior|int\.?|ext\.?))?\s*(?=[，,、;；｜|/:：.·\s—–-])|内景|外景)[\s，,、;；｜|/:：.·—–-]*(?:of\s+)?(?:the\s+)?(?=\S)/iu

function listClauses(location: string): string[] {
  const place = location.replace(INSIDE_OR_OUTSIDE, '')
  return place.split(/[，,、；;｜|/]|\s[-–—]+\s|——/u).map((clause) => clause.trim())
}

const TIME_OF_DAY =
  /\b(?:day(?:time|break)?|dawn|dusk|twilight|(?:sun|moon)(?:rise|set)|(?:fore|after)?noon|mid(?:day|night)|morning|evening|night(?:time|fall)?|later|earlier|ago|o['’]clock)$|(?:白天|日间|[晨晚晩昏夜晌午早朝昼夕]|天亮|黎明|夜里|晚上|早上|午[后前後]|夕方(?:近く|前)?|夕[ぐ暮]れ|夜明け前?|夜ふけ|昼すぎ|[晴阴]天|稍后|之后|[一二三四五六七八九十\d][点时時]半?)$/iu
const WEATHER = /\b(?:rain|snow|fog|mist|storm|wind)$|[雨雪雾霧]$/iu
/** "Hotel Sunset" is no time of day. */
const NAME_OF_WORDS = /^(?!\w+day\s)\p{Lu}.*\s\p{Lu}\p{Ll}+$/u
const INSIDE_OR_OUTSIDE_ALONE = /^(?:interior|exterior|indoors?|outdoors?|inside|outside|int\.?|ext\.?|[室屋][内外]|[内外]景)$/iu
/** "Same place, night" */
const UNCHANGED =
  /^(?:(?:at|in|on)\s+)?(?:the\s+)?same\b|^(?:as (?:before|above)|unchanged|continuous|ditto|still there|there|here)$|^(?:同[上前一]|原[地处]|(?:地点|场景|位置|場所)(?:不变|同上|同前|相同|同じ|変わらず)|还是|仍[然在旧]|同じ|(?:前|先ほど|さっき)と同じ|そのまま)/iu

/** What a shot's list calls the place while nobody has drawn it. Nothing for "Same place, night". */
export const namePlannedPlace = (location: string): string => (namesPlace(location) ? withoutArticle(readPlace(location)) : '')

/** Whether it says where, and not only when, or that it is as before. */
export const namesPlace = (location: string): boolean => readPlaceClauses(location).length > 0

/** Whether both say the same but for the time of day and the weather. */
export const isSameLocation = (one: string, other: string): boolean => tellWhere(one) === tellWhere(other)

const tellWhere = (location: string) => normalizeForMatch([INSIDE_OR_OUTSIDE.exec(location)?.[0], ...readPlaceClauses(location)].join(' '))

function readPlaceClauses(location: string): string[] {
  const clauses = listClauses(location)
  if (clauses.some((clause) => UNCHANGED.test(clause))) return []
  const isOther = (clause: string) => [TIME_OF_DAY, WEATHER, INSIDE_OR_OUTSIDE_ALONE].some((other) => other.test(clause))
  return clauses.filter((clause) => clause !== '' && (!isOther(clause) || NAME_OF_WORDS.test(clause)))
}

/** The place of a location with its room, which often is a clause of its own: "Interior, Hill House, kitchen, night". */
export function readPlace(location: string): string {
  const [building = '', ...clauses] = namesPlace(location) ? readPlaceClauses(location) : listClauses(location)
  const room = isArea(building) ? undefined : clauses.find(isArea)
  return room
    ? [building, room].join(isInWords(room) ? ' ' : '')
    : building.replace(/^(?:in front of|(?:in|out)side|at|in|on|by|near)\s+/iu, '')
}

function isArea(clause: string): boolean {
  if (!isInWords(clause)) return namesArea(clause)
  const words = listWords(clause.replace(/^in(?:side)?\s/iu, ''))
  return isAreaWord(words.at(-1) ?? '') && !words.some((word) => PREPOSITIONS.has(word))
}

/** Names that would clash get a number: "Harbour (2)". */
export function stripCollisionSuffix(name: string): string {
  return name.replace(/\s*[(（]\s*\d+\s*[)）]\s*$/u, '').trim()
}
