import { readFile } from 'node:fs/promises'
import type { AssistantInputRange } from '#schema/records/assistant-inputs'
import { ASSISTANT_EXCERPT_CHARS } from '#schema/records/assistant-limits'
import type { LocalStore } from '../../store'
import { requireAttachment, requireInputFile } from './input-files'

export interface TextExcerpt {
  offset: number
  totalCharacters: number
  text: string
  /** Absent when no text follows. */
  nextOffset?: number
}

export interface AssistantInputExcerpt extends TextExcerpt {
  id: string
  name: string
}

export function textExcerpt(whole: string, offset = 0, stop = whole.length): TextExcerpt {
  const end = Math.min(offset + ASSISTANT_EXCERPT_CHARS, stop)
  return { offset, totalCharacters: whole.length, text: whole.slice(offset, end), ...(end < whole.length && { nextOffset: end }) }
}

/** A piece of the text that was taken out of an attachment: from an offset on, or that of some pages. */
export async function readAssistantDocument(
  store: LocalStore,
  projectId: string,
  id: string,
  from: number | AssistantInputRange = 0,
): Promise<AssistantInputExcerpt> {
  const { name, textBlobHash } = requireAttachment(store, projectId, { id })
  const whole = await readFile(requireInputFile(store, textBlobHash).filePath, 'utf8')
  if (typeof from === 'number') return { id, name, ...textExcerpt(whole, from) }
  return { id, name, ...textExcerpt(whole, findPage(whole, from.start) ?? 0, findPage(whole, from.end + 1)) }
}

export function joinPages(pages: readonly string[]): string {
  return pages.map((text, index) => `${pageMarker(index + 1)}${text}`).join('\n\n')
}

const pageMarker = (page: number) => `[Page ${page}]\n`

/** No page holds an empty line, so a page that cites another isn't taken for it. */
function findPage(whole: string, page: number): number | undefined {
  const found = `\n\n${whole}`.indexOf(`\n\n${pageMarker(page)}`)
  return found < 0 ? undefined : found
}
