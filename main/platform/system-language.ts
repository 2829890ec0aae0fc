export type SystemLanguage = 'en' | 'zh' | 'ja'

/** The language for what the main process shows itself: the system's, where the studio speaks it. */
export function systemLanguage(locale: string): SystemLanguage {
  if (/^zh/i.test(locale)) return 'zh'
  return /^ja/i.test(locale) ? 'ja' : 'en'
}
