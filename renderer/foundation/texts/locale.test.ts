/*
 * Checks how a stored choice and the system's languages decide the interface's language.
 */
import { expect, test } from 'vitest'
import { resolvePreferredLocale } from './locale'

/**
 * A stored value must match exactly: 'EN' is passed over and zh-CN gives 'zh'.
 */
const starts: [stored: string | null, system: string[], locale: string][] = [
  [null, ['fr-FR', 'zh_Hans_CN', 'en'], 'zh'],
  [null, ['ja', 'en'], 'ja'],
  [null, ['pt-BR'], 'en'],
  ['ja', ['zh-CN'], 'ja'],
  ['EN', ['zh-CN'], 'zh'],
  ['de', [], 'en'],
]

for (const [stored, system, locale] of starts) {
  test(`with ${stored ?? 'nothing'} chosen on a system in ${system.join(', ') || 'no language'} the interface speaks ${locale}`, () => {
    expect(resolvePreferredLocale(stored, system)).toBe(locale)
  })
}
