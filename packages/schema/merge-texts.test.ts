/*
 * Checks `mergeTexts` in two ways. A table gives the common text, both sides' versions and the
 * exact result for each way in which two edits can meet. After it, random chapters are edited by
 * two writers, and the merge is searched for what they wrote. The table pins down order, gaps and
 * line ends, while the random rounds look only for loss and repetition.
 */
import { expect, test } from 'vitest'
import { createSeededRandom } from './canvas/sample-edits'
import { mergeTexts } from './merge-texts'

/**
 * Where both texts stay, that of `ours` comes first. For line ends, the side that differs from the
 * common text decides: with 'one\ntwo' in common and 'one\r\ntwo\r\nthree' in `theirs`, the result
 * has '\r\n' throughout, also in the paragraph that came from `ours`.
 */
const CASES: [what: string, common: string, ours: string, theirs: string, merged: string][] = [
  [
    'a sentence here and a paragraph there',
    'Gulls.\n\nFog',
    'Gulls.\n\nFog. Rain.',
    'Gulls.\n\nFog\n\nWaves',
    'Gulls.\n\nFog. Rain.\n\nWaves',
  ],
  ['other paragraphs', 'one\ntwo\nthree', 'ONE\ntwo\nthree', 'one\ntwo\nTHREE', 'ONE\ntwo\nTHREE'],
  ['paragraphs side by side', 'one\ntwo', 'ONE\ntwo', 'one\nTWO', 'ONE\nTWO'],
  ['other sentences of one paragraph', '海鸥飞起。雾来了。', '海鸥飞起。大雾来了。', '两只海鸥飞起。雾来了。', '两只海鸥飞起。大雾来了。'],
  ['the same sentence', 'Gulls rise.\nEnd', 'Gulls land.\nEnd', 'Gulls sleep.\nEnd', 'Gulls land.\nGulls sleep.\nEnd'],
  ['paragraphs at the same place', 'start', 'start\n\nours', 'start\n\ntheirs', 'start\n\nours\n\ntheirs'],
  ['a deletion beside a change', 'one\n\ntwo\n\nthree', 'one\n\nthree', 'one\n\ntwo\n\nTHREE', 'one\n\nTHREE'],
  ['a deletion of what the other changed', 'one\n\ntwo', 'one', 'one\n\nTWO', 'one\n\nTWO'],
  ['nothing in common', '', 'one\n\nours\n\ntwo', 'one\n\ntheirs\n\ntwo', 'one\n\nours\n\ntheirs\n\ntwo'],
  ['what both joined before, in the other order', 'start', 'start\n\na\n\nb', 'start\n\nb\n\na', 'start\n\na\n\nb'],
  ['what one has gone on with', 'start', 'start\n\nGulls rise over', 'start\n\nGulls rise', 'start\n\nGulls rise over'],
  [
    'a paragraph that was split',
    '雨停了。她走了。灯灭了。',
    '雨停了。\n她走了。灯灭了。',
    '雨停了。他走了。灯灭了。',
    '雨停了。\n他走了。灯灭了。',
  ],
  ['paragraphs that were joined', 'Fog.\n\nRain.\n\nEnd', 'Fog. Rain.\n\nEnd', 'Fog.\n\nRain. Hail.\n\nEnd', 'Fog. Rain. Hail.\n\nEnd'],
  ['a paragraph that was split where the other rewrote it', 'Fog. Rain.', 'Fog.\n\nSnow.', 'Fog. Hail.', 'Fog.\n\nSnow.\n\nFog. Hail.'],
  ['the same list', '- a\n\nEnd', '- a\n- b\n\nEnd', '- a\n- c\n\nEnd', '- a\n- b\n- c\n\nEnd'],
  ['texts of which one has the line ends of Windows', 'one\ntwo', 'ONE\ntwo', 'one\r\ntwo\r\nthree', 'ONE\r\ntwo\r\nthree'],
  ['texts that both had the line ends of Windows', 'one\r\ntwo', 'ONE\ntwo', 'one\r\ntwo\r\nthree', 'ONE\ntwo\nthree'],
  ['a blank line', 'one\ntwo', 'one\n\ntwo', 'one\ntwo\nthree', 'one\n\ntwo\nthree'],
]
test.each(CASES)('merges %s', (_, common, ours, theirs, merged) => {
  expect(mergeTexts(common, ours, theirs)).toBe(merged)
})

test('of a chapter that two have written on, nothing is lost and nothing repeated', () => {
  const random = createSeededRandom(7)
  const pick = (count: number) => Math.floor(random() * count)
  // Copies the paragraphs first, since both writers must start from the same common text. It only
  // inserts and appends, so whatever was there before has to survive the merge.
  const edit = (paragraphs: string[], writer: string) => {
    const edited = [...paragraphs]
    for (let count = 0; count < 6; count++) {
      // Drawn from the present length, which grows with each insertion. A new paragraph thus lands
      // before an existing one, never behind the last.
      const place = pick(edited.length)
      const words = `${writer} ${count}.`
      if (random() < 0.5) edited.splice(place, 0, words)
      else edited[place] = `${edited[place]} ${words}`
    }
    return edited.join('\n\n')
  }
  // `1 + pick(30)` gives 1 to 30 paragraphs, so `edit` has at least one to choose from.
  for (let round = 0; round < 300; round++) {
    // Some lines of a dialogue are said again and again.
    const common = Array.from({ length: 1 + pick(30) }, (_, index) => (random() < 0.2 ? 'Yes.' : `Line ${index}.`))
    const [ours, theirs] = [edit(common, 'Ours'), edit(common, 'Theirs')]
    const merged = mergeTexts(common.join('\n\n'), ours, theirs)
    // Splitting at a mark gives two parts if it occurs exactly once: one part would mean it was
    // lost, three that it was repeated.
    for (const writer of ['Ours', 'Theirs']) {
      for (let count = 0; count < 6; count++) expect(merged.split(`${writer} ${count}.`)).toHaveLength(2)
    }
    // A line such as 'Yes.' may stand in the chapter several times, so this asks only that it is
    // still there, not how often.
    for (const line of new Set(common)) expect(merged).toContain(line)
  }
})
