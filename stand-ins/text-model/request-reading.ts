import { type JsonRecord, toRecord } from '#schema/record-reading'

/** The stand-in knows nothing but the texts that a real model would get. */

export function readBetween(text: string, opening: string, closing: string): string {
  return text.slice(text.indexOf(opening) + opening.length, text.lastIndexOf(closing))
}

export function readNumberAfter(text: string, lead: RegExp): number | undefined {
  const digits = new RegExp(`${lead.source}(\\d+(?:\\.\\d+)?)`, lead.flags).exec(text)?.[1]
  return digits ? Number(digits) : undefined
}

/** The rows of a storyboard: a marker such as "[SHOT_0007]", then one line for each field. */
export function readBlocks(text: string, marker: string): { id: string; fields: Partial<Record<string, string>> }[] {
  const [, ...parts] = text.split(new RegExp(`^\\[${marker}_(.+)\\]$`, 'mu'))
  return Array.from({ length: parts.length / 2 }, (_, row) => ({
    id: parts[2 * row] ?? '',
    fields: Object.fromEntries(Array.from((parts[2 * row + 1] ?? '').matchAll(/^(\w+): ?(.*)$/gmu), ([, key = '', value]) => [key, value])),
  }))
}

/** The JSON on the last line. */
export function readPayload(text: string): JsonRecord {
  return toRecord(JSON.parse(text.slice(text.lastIndexOf('\n') + 1)))
}
