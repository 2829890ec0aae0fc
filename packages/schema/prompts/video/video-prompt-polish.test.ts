/*
 * Checks that a polished prompt may change its wording, while each kind of forbidden change is
 * refused with its own code.
 */
import { expect, test } from 'vitest'
import { preparePolishedVideoPrompt } from './video-prompt-polish'

const prompt = '@Mara waits 3 seconds, walks 2 m and says “你好”'
const input = { prompt, references: ['Mara', 'Finn'].map((name) => ({ kind: 'character', name })) }

test('a polish may reword all but the facts', () => {
  expect(preparePolishedVideoPrompt(' @Mara pauses 3s,\r\nsteps 2m: “你好” ', input)).toBe('@Mara pauses 3s,\nsteps 2m: “你好”')
})

// The prompt has 46 characters, so up to 74 are allowed; five times " slowly" makes 81. Swapped
// numbers count as changed.
test.each([
  ['EMPTY', ' '],
  ['TOO_LONG', prompt + ' slowly'.repeat(5)],
  ['DIALOGUE_CHANGED', prompt.replace('你好', '您好')],
  ['TIMELINE_ADDED', `[0-3s] ${prompt}`],
  ['NUMBER_CHANGED', '@Mara walks 2 m, waits 3 seconds and says “你好”'],
  ['REFERENCE_CHANGED', prompt.replace('@', '')],
  ['REFERENCE_CHANGED', `${prompt} to @Finn`],
])('refuses with %s: %s', (code, answer) => {
  expect(() => preparePolishedVideoPrompt(answer, input)).toThrow(`[VIDEO_PROMPT_POLISH_${code}]`)
})
