/** The two languages that the program's own wording exists in. */
export type TextLanguage = 'zh' | 'en'

/** Wording that is made from a text follows its language: Chinese as soon as it holds a Han character. */
export function readTextLanguage(text: string): TextLanguage {
  return /\p{Script=Han}/u.test(text) ? 'zh' : 'en'
}

/** The language that carries the text: names in the other one don't decide. */
export function readProseLanguage(text: string): TextLanguage {
  let han = 0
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
    }
  }
  return han >= 2 && (han * 2 >= latin || han > prose) ? 'zh' : 'en'
}
