import { LOCALES, type Locale } from './text-tree'

const DEFAULT_LOCALE: Locale = 'en'

const STORAGE_KEY = 'tovan-studio-locale:v1'
const TAGS: Record<Locale, string> = { zh: 'zh-CN', en: 'en-US', ja: 'ja-JP' }

/** For dates, times, numbers and the page's language. */
export const toIntlLocale = (locale: Locale): string => TAGS[locale]

/** The user's choice, or else the first language of the system that the interface speaks. */
export function readStoredLocale(): Locale {
  const { language, languages } = navigator
  return resolvePreferredLocale(readChoice(), languages.length > 0 ? languages : [language])
}

export function storeLocale(locale: Locale): void {
  try {
    localStorage.setItem(STORAGE_KEY, locale)
  } catch {
    // The choice then holds until the page ends.
  }
}

export function resolvePreferredLocale(stored: string | null, languages: readonly string[]): Locale {
  return LOCALES.find((locale) => locale === stored) ?? resolveSystemLocale(languages)
}

function resolveSystemLocale(languages: readonly string[]): Locale {
  for (const language of languages) {
    const [code] = language.trim().toLowerCase().split(/[-_]/)
    const spoken = LOCALES.find((locale) => locale === code)
    if (spoken) return spoken
  }
  return DEFAULT_LOCALE
}

function readChoice(): string | null {
  try {
    return localStorage.getItem(STORAGE_KEY)
  } catch {
    return null
  }
}
