/**
 * The first and last byte that a Range header asks for, of a body with `size` bytes. Null without a header; `invalid` when it
 * can't be satisfied or asks for more than one range.
 */
export function parseRangeHeader(rangeHeader: string | undefined, size: number): { first: number; last: number } | 'invalid' | null {
  if (rangeHeader === undefined) return null
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/i.exec(rangeHeader.trim()) ?? []
  const end = Number(to)
  if ((from === '' && (to === '' || end === 0)) || !Number.isSafeInteger(end)) return 'invalid'
  const first = from === '' ? Math.max(0, size - end) : Number(from)
  const last = from === '' || to === '' ? size - 1 : Math.min(end, size - 1)
  return first <= last ? { first, last } : 'invalid'
}
