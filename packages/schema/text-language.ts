/** The two languages that the program's own wording exists in. */
export type TextLanguage = 'zh' | 'en'

/** Wording that is made from a text follows its language: Chinese as soon as it holds a Han character. */
export function readTextLanguage(text: string): TextLanguage {
  return /\p{Script=Han}/u.test(text) ? 'zh' : 'en'
}
