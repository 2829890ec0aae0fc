/** Some fonts name their characters by look-alikes: "⼈" for "人", "ﬁ" for "fi". */
const LOOK_ALIKES = /[\u2E80-\u2FD5\uF900-\uFAFF\uFB00-\uFB06\uFE10-\uFE19\uFE30-\uFE48]/gu

/** Marks as vertical lines have them, for which Unicode's normalisation gives some of other writings. */
const VERTICAL_MARKS = '︐︑︒︓︔︕︖︗︘︙︰︱︲︳︴︵︶︷︸︹︺︻︼︽︾︿﹀﹁﹂﹃﹄﹇﹈'
const PLAIN_MARKS = '，、。：；！？〖〗…‥—–＿﹏（）｛｝〔〕【】《》〈〉「」『』［］'

/** Unicode's normalisation doesn't know what these radicals stand for. Each has its character below it. */
const RADICALS =
  '⺂⺃⺅⺉⺎⺏⺐⺒⺓⺔⺕⺖⺘⺙⺛⺞⺠⺡⺣⺤⺦⺨⺫⺭⺯⺰⺱⺹⺺⺾⻁⻂⻃⻄⻅⻆⻈⻉⻋⻌⻍⻐⻑⻒⻓⻔⻖⻗⻘⻙⻚⻛⻜⻝⻟⻠⻢⻣⻤⻥⻦⻧⻨⻩⻪⻫⻬⻭⻮⻯⻰⻱⻲'
const MEANINGS =
  '乛乚亻刂兀尣尢巳幺彑彐忄扌攵旡歺民氵灬爫丬犭罒礻糹纟罓耂肀艹虎衤覀西见角讠贝车辶辶钅長镸长门阝雨青韦页风飞食飠饣马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀'

/** One radical for a character that has three forms, one in each writing. */
const DOOR = '\u2F3E'
const JAPANESE = /\p{Script=Hiragana}/u
const TRADITIONAL = /[這們說來對沒麼從裡點]/u

/** The text with the characters that its writer typed, by which names can be found in it. */
export function replaceLookAlikes(text: string): string {
  const door = JAPANESE.test(text) ? '戸' : TRADITIONAL.test(text) ? '戶' : '户'
  return text.replace(LOOK_ALIKES, (found) =>
    found === DOOR ? door : (MEANINGS[RADICALS.indexOf(found)] ?? PLAIN_MARKS[VERTICAL_MARKS.indexOf(found)] ?? found.normalize('NFKC')),
  )
}
