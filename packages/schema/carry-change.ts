/** By how many characters around it the place of a change is known again. The longest that is there once decides. */
const CONTEXT_LENGTHS = [64, 32, 16, 8, 4]
/** Words that are this long need nothing around them. */
const SURE_LENGTH = 4

/**
 * A text as it is `now` with the change that once led from `before` to `after`, such as an undo, while others have written elsewhere in it.
 * Undefined where the words that were changed have become others since.
 */
export function carryChange(before: string, after: string, now: string): string | undefined {
  const [start, end] = unchangedEnds(before, after)
  const removed = before.slice(start, before.length - end)
  const [lead, rest] = [before.slice(0, start), before.slice(before.length - end)]
  const contexts = CONTEXT_LENGTHS.flatMap((length) => {
    const [left, right] = [lead.slice(-length), rest.slice(0, length)]
    return [[left, right] as const, [left, ''] as const, ['', right] as const].filter((sides) => sides.join('') !== '')
  })
  for (const [left, right] of [...contexts, ...(removed.length >= SURE_LENGTH ? [['', ''] as const] : [])]) {
    const place = now.indexOf(left + removed + right)
    if (place < 0 || now.includes(left + removed + right, place + 1)) continue
    const from = place + left.length
    return now.slice(0, from) + after.slice(start, after.length - end) + now.slice(from + removed.length)
  }
  return undefined
}

/** How many characters at the beginning and at the end two texts have in common. */
export function unchangedEnds(before: string, after: string): [number, number] {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let end = 0
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++
  return [start, end]
}
