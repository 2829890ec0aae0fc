import { expect, test } from 'vitest'
import { renameInStory, retellStories } from './renamed-story'

test.each([
  ['阿柚', '小满', '阿柚妈妈喊：“阿柚！”阿柚的小羊叫了。', '阿柚妈妈喊：“小满！”小满的小羊叫了。'],
  ['ナギ', 'ミオ', '「ナギ！」とナギサが呼ぶ。ナギは走る。', '「ミオ！」とナギサが呼ぶ。ミオは走る。'],
  ['Ann', 'Mira', '“ANN!” Ann Lee calls. Ann hears Joanna.', '“MIRA!” Ann Lee calls. Mira hears Joanna.'],
  ['信', '小信', '信写了一封信。', '信写了一封信。'],
])('in a story %s becomes %s also where somebody says it, and nobody else does', (former, name, text, told) => {
  expect(renameInStory(text, { [former]: name }, ['阿柚妈妈', 'Ann Lee', '信'])).toBe(told)
})

test.each<{ newNames: Record<string, string>; text: string; told: string | undefined }>([
  { newNames: { Ann: 'Mira' }, text: 'Ann waits. Ann waits.', told: 'Mira waits. Mira waits.' },
  {
    newNames: { 'small boy': 'Josie' },
    text: 'A small boy asked. “Small boy!” The small boy ran.',
    told: 'Josie asked. “Josie!” Josie ran.',
  },
  { newNames: { 'small boy': 'Josie' }, text: 'The small boy ran. A small boy ran on.', told: 'Josie ran. Josie ran on.' },
  { newNames: { 'The lad': 'Tom', 'his boy': 'Tom' }, text: 'The lad ate, and his boy laughed.', told: 'Tom ate, and Tom laughed.' },
  {
    newNames: { 'iron key': 'brass key', key: 'brass key' },
    text: 'He left the iron key in it. She held the key in her hand.',
    told: 'He left the brass key in it. She held the brass key in her hand.',
  },
  { newNames: { 老人: '陈伯', 老头: '陈伯' }, text: '老人笑了。老头坐下。', told: '陈伯笑了。陈伯坐下。' },
  { newNames: { 'The lad': 'Tom', 'A boy': 'Tom' }, text: 'The lad ate. A boy ate.', told: undefined },
  { newNames: { Ann: 'Ben' }, text: 'Ann sees Ben.', told: undefined },
])('$newNames can be taken back in "$text"', ({ newNames, text, told }) => {
  const rename = (before: string, names: Record<string, string>) => retellStories([before], names, ['Ann', 'Ben'], true)
  const { renamed, formerNames } = rename(text, newNames)
  expect(formerNames && renamed[0]).toBe(told)
  const again = formerNames && rename(renamed[0]!, formerNames)
  expect(again?.renamed[0]).toBe(told && text)
  expect(again?.formerNames !== undefined).toBe(told !== undefined)
})
