/*
 * Holds the chosen language in React state and hands it, with a setter and a lookup, to the
 * components below the provider. A choice goes to the state first, which renders the texts anew,
 * and to storage for the next start.
 */
import { createContext, type ReactNode, useContext, useLayoutEffect, useMemo, useState } from 'react'
import { readStoredLocale, storeLocale, toIntlLocale } from './locale'
import { findText, type MessageKey } from './messages'
import type { Locale } from './text-tree'

/** The text at a key in the user's language, or the key itself when there is none. */
export type Translate = (key: MessageKey) => string

interface I18n {
  locale: Locale
  setLocale: (locale: Locale) => void
  t: Translate
}

const I18nContext = createContext<I18n | null>(null)

export function I18nProvider({ children }: { children: ReactNode }) {
  const [locale, setLocale] = useState(readStoredLocale)
  // A layout effect sets the page's language before the browser paints the new texts.
  useLayoutEffect(() => {
    document.documentElement.lang = toIntlLocale(locale)
  }, [locale])
  const i18n = useMemo<I18n>(
    () => ({
      locale,
      setLocale(chosen) {
        setLocale(chosen)
        storeLocale(chosen)
      },
      // Bound to one locale, so t changes identity with the language.
      t: (key) => findText(key)?.[locale] ?? key,
    }),
    [locale],
  )
  return <I18nContext.Provider value={i18n}>{children}</I18nContext.Provider>
}

export function useI18n(): I18n {
  const i18n = useContext(I18nContext)
  if (!i18n) throw new Error('useI18n must be used within I18nProvider.')
  return i18n
}
