/*
 * Turns the cells of an imported row into one labelled line of name=value facts for a prompt, or
 * an empty string when no cell yields a fact.
 */
import type { SpreadsheetSource } from '../../production/spreadsheet-source'
import type { TextLanguage } from '../../text-language'
import { cleanPromptText } from '../prompt-text'

/** The row that a shot was imported from, as facts for its prompt. */
export function composeSpreadsheetSourceFacts(source: SpreadsheetSource | undefined, language: TextLanguage): string {
  // The Set compares whole pairs, so "Lens=35" twice is told once, while "Lens=35" and "Lens=50"
  // both stay.
  const facts = [...new Set(collectSpreadsheetSourceFacts(source))]
  if (facts.length === 0) return ''
  return language === 'zh' ? `原表事实：${facts.join('；')}` : `Source sheet facts: ${facts.join('; ')}`
}

function collectSpreadsheetSourceFacts(source: SpreadsheetSource | undefined): string[] {
  return (source?.cells ?? []).flatMap(({ header, value }) => {
    const [name, text] = [cleanPromptText(header), cleanPromptText(value)]
    return name && text ? [`${name}=${text}`] : []
  })
}
