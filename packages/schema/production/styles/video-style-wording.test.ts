import { expect, test } from 'vitest'
import { wordVideoStyle, wordVideoStyleExclusions } from './video-style-wording'
import { libraryWorldStylePresets, worldStylePresets } from './world-style-catalogue'
import { resolveWorldStyleOverrideProfile } from './world-style-resolution'

for (const { id } of [...worldStylePresets, ...libraryWorldStylePresets]) {
  test(`${id} reaches a Chinese video prompt in Chinese`, () => {
    const { stylePrompt, negativePrompt = '' } = resolveWorldStyleOverrideProfile({ preset: id })!
    for (const text of [wordVideoStyle(stylePrompt, 'zh'), wordVideoStyleExclusions(negativePrompt, 'zh')]) {
      expect(text).toMatch(/\p{Script=Han}{4}/u)
      expect(text.replace(/LED|HDR/gu, '')).not.toMatch(/[a-z]{3}/iu)
    }
  })
}

test("a user's own words stay as written beside the known ones", () => {
  const { stylePrompt } = resolveWorldStyleOverrideProfile({ preset: 'guofeng_ink', stylePrompt: 'Ink, but blue' })!
  expect(wordVideoStyle(stylePrompt, 'zh')).toBe('Ink, but blue；人与景都由该媒介的笔触和材料构成，不是照片加滤镜')
  expect(wordVideoStyle('Ink, but blue', 'zh')).toBe('Ink, but blue')
})
