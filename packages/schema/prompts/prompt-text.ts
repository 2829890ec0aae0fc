import type { TextLanguage } from '../text-language'

export { readProseLanguage as promptLanguage } from '../text-language'

/** The text rules that the video prompts share. Whatever is not a text counts as an empty one. */

/** Trimmed and on one line, with single blanks. */
export function cleanPromptText(value: unknown): string {
  return typeof value === 'string' ? value.trim().replace(/\s{2,}|[^\S ]/gu, ' ') : ''
}

/** Trimmed, with its lines kept and at most one blank line between them. */
export function normalizeMultiline(value: unknown): string {
  if (typeof value !== 'string') return ''
  return value
    .trim()
    .replace(/\r\n?/gu, '\n')
    .replace(/[ \t]{2,}|\t/gu, ' ')
    .replace(/\n{3,}/gu, '\n\n')
}

/** Whether the text contains the other one, however both are broken into lines. */
export function includesNormalized(text: string, part: string): boolean {
  return cleanPromptText(text).includes(cleanPromptText(part))
}

/** A labelled line, or nothing for an empty value. */
export function section(label: string, value: unknown): string {
  const text = cleanPromptText(value)
  return text && `${label}: ${text}`
}

/** Each clause once, whatever its letter case. */
export function joinDistinctClauses(values: readonly unknown[], language: TextLanguage): string {
  const clauses = new Map<string, string>()
  for (const clause of values.map(cleanPromptText)) {
    const key = clause.toLowerCase()
    if (clause !== '' && !clauses.has(key)) clauses.set(key, clause)
  }
  return joinPresent([...clauses.values()], language === 'zh' ? '；' : '; ')
}

export function joinPresent(texts: readonly (string | undefined)[], separator: string): string {
  return texts.filter(Boolean).join(separator)
}

/** The text as a pattern that matches it literally. */
export function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/gu, '\\$&')
}
