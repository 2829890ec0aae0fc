import { expect, test } from 'vitest'
import { TECHNICAL_ENGLISH_TERMS } from './film-terms'
import { createLighthouseScript, createSampleShot } from '../sample-scripts'
import { detectScriptStoryboardLanguage, findEnglishTechnicalTerm, localizeScriptShotLanguageFields } from './storyboard-language'

const requests = [
  { input: { locale: 'EN-us', sourceText: '雨夜'.repeat(20) }, expected: 'en' },
  { input: { locale: ' zh_TW ', prompt: 'a rainy night '.repeat(5) }, expected: 'zh' },
  { input: { locale: 'ja', sourceText: '雨の夜' }, expected: 'zh' },
  { input: { sourceText: '雨'.repeat(10), prompt: 'a'.repeat(30) }, expected: 'en' },
  { input: { sourceText: '雨'.repeat(45), prompt: 'a'.repeat(100) }, expected: 'zh' },
  { input: { sourceText: '雨'.repeat(44), prompt: 'a'.repeat(100) }, expected: 'en' },
  { input: {}, expected: 'zh' },
]
for (const { input, expected } of requests) {
  test(`takes ${JSON.stringify(input).slice(0, 60)} for ${expected}`, () => expect(detectScriptStoryboardLanguage(input)).toBe(expected))
}

const localize = (visualDescription: string, language: 'zh' | 'en') =>
  localizeScriptShotLanguageFields(createSampleShot({ index: 1, visualDescription }), language).visualDescription

const texts = [
  { text: 'Locked camera / no special effect', expected: '固定镜头，无特殊效果' },
  { text: '缓慢push-in ，  然后 BACKLIGHT', expected: '缓慢推进，然后 逆光' },
  { text: 'company 的招牌，嘴唇微 parted，微微张开双手', expected: 'company 的招牌，嘴唇微张，微微张开双手' },
  { text: '林夏的 POV，她喊“slow down!”', expected: '林夏的 主观视角，她喊“slow down!”' },
  { text: '@Pan 回头，镜头 pan 向窗外', expected: '@Pan 回头，镜头 摇镜 向窗外' },
]
for (const { text, expected } of texts) {
  test(`puts “${text}” into Chinese`, () => {
    expect(localize(text, 'zh')).toBe(expected)
    expect(localize(expected, 'zh')).toBe(expected)
    expect(localize(text, 'en')).toBe(text)
  })
}

test('replaces every term that must not remain', () => {
  const remaining = TECHNICAL_ENGLISH_TERMS.filter((term) => {
    const text = `镜头${term.replace('/', ' / ')}向前`
    return !findEnglishTechnicalTerm(text) || findEnglishTechnicalTerm(localize(text, 'zh'))
  })
  expect(remaining).toEqual([])
})

test('leaves lines and names of a Chinese shot alone', () => {
  const shot = createSampleShot({
    index: 1,
    visualDescription: 'Peter Pan 落在窗台，window light 照着他',
    dialogueOrNarration: 'Peter Pan：Not so fast!',
    requiredAssetNames: ['Peter Pan'],
    directorPlan: {
      cameraAngle: 'low angle',
      openingFrame: 'static',
      propState: { initial: '', change: '', final: 'slow', forbidden: '' },
    },
  })
  expect(localizeScriptShotLanguageFields(shot, 'zh')).toMatchObject({
    visualDescription: 'Peter Pan 落在窗台，自然侧光 照着他',
    dialogueOrNarration: 'Peter Pan：Not so fast!',
    directorPlan: { cameraAngle: '仰角', openingFrame: '静止', propState: { final: '缓慢' } },
    generationContract: { continuity: { incomingState: '静止' } },
  })
  const [english] = createLighthouseScript().shots
  expect(english && localizeScriptShotLanguageFields(english, 'en')).toBe(english)
})
