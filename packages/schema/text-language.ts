/** The two languages that the program's own wording exists in. Japanese texts get the English one. */
export type TextLanguage = 'zh' | 'en'

/** Of texts that only the user reads again, and a model that knows all languages. */
export type WrittenLanguage = TextLanguage | 'ja'

/** Wording that is made from a text follows its language: Chinese as soon as it holds a Han character, unless it is Japanese. */
export function readTextLanguage(text: string): TextLanguage {
  return /\p{Script=Han}/u.test(text) && readWrittenLanguage(text) !== 'ja' ? 'zh' : 'en'
}

/** The language that carries the text: names in the other one don't decide. */
export function readProseLanguage(text: string): TextLanguage {
  return readWrittenLanguage(text) === 'zh' ? 'zh' : 'en'
}

export function readWrittenLanguage(text: string): WrittenLanguage {
  let han = 0
  // Without what is quoted: a Chinese film may have Japanese lines.
  let kana = 0
  let isQuoted = false
  let latin = 0
  // Without those of capitalised words, which may all be names: "Pim 是 Mother Hobb 带着的孩子" is Chinese.
  let prose = 0
  let word: 'none' | 'name' | 'plain' = 'none'
  for (let index = 0; index < text.length; index += 1) {
    const code = text.charCodeAt(index)
    // Lower case, when the bit that tells the case is set.
    const isLatin = (code | 0x20) >= 0x61 && (code | 0x20) <= 0x7a
    if (isLatin) {
      if (word === 'none') word = code >= 0x61 ? 'plain' : 'name'
      latin += 1
      if (word === 'plain') prose += 1
    } else if (code !== 0x27 && code !== 0x2019) {
      word = 'none'
      if (code >= 0x3400 && code <= 0x9fff) han += 1
      else if (code >= 0x3041 && code <= 0x30fa) kana += isQuoted ? 0 : 1
      else if (code === 0x201c || code === 0x300c) isQuoted = true
      else if (code === 0x201d || code === 0x300d || code === 0x0a) isQuoted = false
      else if (code === 0x22) isQuoted = !isQuoted
    }
  }
  // Names such as 源造の小屋 have little kana, and a Chinese text may tell of the shop 橘の家.
  const isJapanese = kana > 0 && kana * 5 >= han
  const letters = isJapanese ? han + kana : han
  if (letters < 2 || (letters * 2 < latin && letters <= prose)) return 'en'
  return isJapanese ? 'ja' : 'zh'
}
