import { expect, test } from 'vitest'
import { promptSection, serializePromptSections } from './prompt-sections'

const required = (id: string, length: number) => promptSection(id, 'content', true, id.repeat(length))
const optional = (id: string, text: string) => promptSection(id, 'contract', false, text)
/** A text whose only clause mark stands at that position. */
const clauses = (boundary: number, length: number, mark = ', ') => 'x'.repeat(boundary) + mark + 'y'.repeat(length - boundary - mark.length)

const cases = [
  {
    name: 'puts required sections first and leaves blank ones out',
    sections: [optional('a', 'one'), required('b', 2), optional('c', ' \n'), required('d', 1), optional('e', ' two ')],
    maxLength: Infinity,
    expected: { prompt: 'bb\nd\none\ntwo', droppedSectionIds: [], compactedSectionIds: [] },
  },
  {
    name: 'accepts required sections that fill the limit, with no room for others',
    sections: [required('b', 10), optional('a', 'x')],
    maxLength: 10,
    expected: { prompt: 'b'.repeat(10), droppedSectionIds: ['a'], compactedSectionIds: [] },
  },
  {
    name: 'places an optional section that just fits, counting the separator',
    sections: [required('b', 5), optional('a', 'xxx')],
    maxLength: 10,
    separator: '\n\n',
    expected: { prompt: 'bbbbb\n\nxxx', droppedSectionIds: [], compactedSectionIds: [] },
  },
  {
    name: 'cuts the first section that does not fit and drops all later ones, also short ones',
    sections: [required('b', 10), optional('a', clauses(90, 150)), optional('c', 'z')],
    maxLength: 111,
    expected: { prompt: `${'b'.repeat(10)}\n${'x'.repeat(90)}`, droppedSectionIds: ['c'], compactedSectionIds: ['a'] },
  },
  {
    name: 'cuts at the last mark, whatever its kind',
    sections: [optional('a', `${'x'.repeat(50)}. ${'y'.repeat(20)}，${'z'.repeat(80)}`)],
    maxLength: 100,
    expected: { prompt: `${'x'.repeat(50)}. ${'y'.repeat(20)}`, droppedSectionIds: [], compactedSectionIds: ['a'] },
  },
  {
    name: 'drops a section that has no clause end far enough in',
    sections: [optional('a', clauses(30, 150))],
    maxLength: 100,
    expected: { prompt: '', droppedSectionIds: ['a'], compactedSectionIds: [] },
  },
  {
    name: 'cuts nothing into fewer than 80 characters',
    sections: [optional('a', clauses(60, 150))],
    maxLength: 79,
    expected: { prompt: '', droppedSectionIds: ['a'], compactedSectionIds: [] },
  },
]
for (const { name, sections, expected, ...options } of cases) {
  test(name, () => expect(serializePromptSections(sections, options)).toEqual(expected))
}

test('fails when the required sections do not fit', () => {
  const sections = [required('b', 6), required('c', 4)]
  expect(() => serializePromptSections(sections, { maxLength: 10 })).toThrow(
    'Required prompt sections exceed the 10-character model limit.',
  )
  expect(() => serializePromptSections(sections, { maxLength: 10, requiredOverflowMessage: 'Too long' })).toThrow('Too long')
})
