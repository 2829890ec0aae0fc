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
  for (let index = 0; index < text.length; index += 1) {
    const code = text.charCodeAt(index)
    if (code >= 0x3400 && code <= 0x9fff) han += 1
    // Lower case, when the bit that tells the case is set.
    else if ((code | 0x20) >= 0x61 && (code | 0x20) <= 0x7a) latin += 1
  }
  return han >= 2 && han * 2 >= latin ? 'zh' : 'en'
}
