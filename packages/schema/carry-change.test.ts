import { expect, test } from 'vitest'
import { carryChange } from './carry-change'

const CASES: [what: string, before: string, after: string, now: string, carried: string | undefined][] = [
  ['beside what others have added', 'Fog. Rain.', 'Fog.', 'Night.\n\nFog. Rain. Waves.', 'Night.\n\nFog. Waves.'],
  ['between others’ words', '雾来了。灯灭了。', '雾来了。', '夜。雾来了。风。灯灭了。她走了。', '夜。雾来了。风。她走了。'],
  ['where the same is said twice', 'Yes. Fog.\nYes. Rain.', 'Yes. Fog.\nRain.', 'End.\nYes. Fog.\nYes. Rain.', 'End.\nYes. Fog.\nRain.'],
  ['that puts words back', 'Fog.\nRain.', 'Fog. Gulls rise.\nRain.', 'Night.\nFog.\nRain. End.', 'Night.\nFog. Gulls rise.\nRain. End.'],
  ['of words that are others now', 'Fog. Rain falls.', 'Fog.', 'Fog. Rain fell.', undefined],
  ['of a text that was written anew', 'Fog.', 'Fog. Gulls.', 'A ferry leaves.', undefined],
]
test.each(CASES)('carries a change %s', (_, before, after, now, carried) => {
  expect(carryChange(before, after, now)).toBe(carried)
})
