import { expect, test } from 'vitest'
import { readTextLanguage, readWrittenLanguage } from './text-language'

test.each([
  ['源造が沖を見る。霧が白い壁のように近づいてくる。', 'ja'],
  ['源造の小屋', 'ja'],
  ['ナレーション', 'ja'],
  ['老翁拄着拐杖，走进橘の家，在门口停了下来。', 'zh'],
  ['画面：源造蹲下。\n台词：源造（焦急）："どうしたんだ、こんなところで"', 'zh'],
  ['Pim 是 Mother Hobb 带着的孩子', 'zh'],
  ['@すず looks up at @源造 in tears.\nSpeech: すず (crying): "お母さんが、まだ海にいるの"', 'en'],
  ['A sign reads 酒', 'en'],
])('%s is %s', (text, language) => expect(readWrittenLanguage(text)).toBe(language))

test('wording made from a Japanese text is English', () => {
  expect(['銀の鈴', '铜铃', 'Bell', 'のれん'].map(readTextLanguage)).toEqual(['en', 'zh', 'en', 'en'])
})
