import type { JsonRecord } from '#schema/record-reading'

/** The data of a text node with another text. What was read from the old one no longer holds. */
export function changeNodeText(data: JsonRecord, text: string): JsonRecord {
  if (data.text === text) return data
  const { worldDraft: _outdated, ...kept } = data
  return { ...kept, text, extractedAssets: [] }
}

export const readNodeText = ({ text }: JsonRecord): string => (typeof text === 'string' ? text : '')
