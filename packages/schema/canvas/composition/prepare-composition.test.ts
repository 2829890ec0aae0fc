import { expect, test } from 'vitest'
import { prepareComposition } from './prepare-composition'

test('clips without trims can be exported', () => {
  const data = { clips: [3, 2].map((durationSeconds) => ({ id: `${durationSeconds}`, blobHash: 'clip', durationSeconds })) }
  const prepared = prepareComposition(data, undefined, [])
  expect(prepared).toMatchObject({
    blocker: null,
    durationSeconds: 5,
    input: { clips: [{ trimEnd: 3 }, { startOffset: 3, trimStart: 0 }] },
  })
  expect(prepared.data).toBe(data)
})
