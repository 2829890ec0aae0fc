import type { GeneratedScriptShot } from '../production/generated-script'
import type { SpreadsheetSource } from '../production/spreadsheet-source'
import type { TextLanguage } from '../text-language'
import { cleanPromptText, joinPresent, promptLanguage } from './prompt-text'

/** The row that a shot was imported from, as facts for its prompt. */
export function composeSpreadsheetSourceFacts(source: SpreadsheetSource | undefined, language: TextLanguage): string {
  const facts = [...new Set(collectSpreadsheetSourceFacts(source))]
  if (facts.length === 0) return ''
  return language === 'zh' ? `原表事实：${facts.join('；')}` : `Source sheet facts: ${facts.join('; ')}`
}

/** The prompt, followed by the facts of the shot's rows that it has lost. */
export function appendMissingSpreadsheetSourceFacts(prompt: string, shot: GeneratedScriptShot): string {
  const sources = shot.timelineSegments?.length
    ? shot.timelineSegments.map(({ spreadsheetSource }) => spreadsheetSource)
    : [shot.spreadsheetSource]
  const missing = [...new Set(sources.flatMap(collectSpreadsheetSourceFacts))].filter((fact) => !prompt.includes(fact))
  if (missing.length === 0) return prompt
  const facts =
    promptLanguage(prompt || shot.visualDescription) === 'zh'
      ? `原表事实（必须保留）：${missing.join('；')}`
      : `Source sheet facts (must be preserved): ${missing.join('; ')}`
  return joinPresent([prompt, facts], '\n')
}

function collectSpreadsheetSourceFacts(source: SpreadsheetSource | undefined): string[] {
  return (source?.cells ?? []).flatMap(({ header, value }) => {
    const [name, text] = [cleanPromptText(header), cleanPromptText(value)]
    return name && text ? [`${name}=${text}`] : []
  })
}
