import { expect, test, vi } from 'vitest'
import { countShots } from './count-shots'

test('shots are counted as they are finished, however the answer is cut into pieces', () => {
  const shots = [{ visualDescription: 'A "{door}" \\ opens', segments: [{ from: 0 }] }, { visualDescription: 'Rain]' }, {}]
  const answer = JSON.stringify({ title: 'The shots', props: [{}, {}], shots, shotLinks: [{}, {}] }, null, 1)
  for (const length of [1, 7, answer.length]) {
    const tell = vi.fn()
    const read = countShots(tell, 4)
    for (let start = 0; start < answer.length; start += length) read(answer.slice(start, start + length))
    expect(tell.mock.calls.at(-1)).toEqual([7])
  }
})
