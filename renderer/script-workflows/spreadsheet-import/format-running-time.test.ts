import { expect, test } from 'vitest'
import { formatRunningTime } from './format-running-time'

test('a running time has the units of the language', () => {
  expect((['en', 'zh', 'ja'] as const).map((locale) => formatRunningTime(116, locale))).toEqual(['1m 56s', '1分钟56秒', '1 分 56 秒'])
})
