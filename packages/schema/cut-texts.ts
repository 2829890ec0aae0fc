import { cutText, isRecord } from './record-reading'

/** The beginning of a longer text, with a mark that there is more. */
export const cutMarked = (text: string, length: number): string => (text.length > length ? `${cutText(text, length)} […]` : text)

/** A copy whose longer texts are cut. */
export const cutTexts = (value: unknown, length: number): unknown => mapStrings(value, (text) => cutMarked(text, length))

export function mapStrings(value: unknown, map: (text: string) => unknown): unknown {
  if (typeof value === 'string') return map(value)
  if (Array.isArray(value)) return value.map((item) => mapStrings(item, map))
  return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, item]) => [key, mapStrings(item, map)])) : value
}
