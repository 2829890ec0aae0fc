/*
 * Checks the text that the composer makes from a request: which heading leads, how facts and
 * layout are parted, which sections give way when room is short, and how pictures are numbered. An
 * ordinary request is joined line by line, while a reference sheet is joined in blocks with a
 * blank line between, so the cases take the prompt apart in two ways.
 */
import { expect, test } from 'vitest'
import { buildAssetReferencePrompt, PROP_REFERENCE_TEMPLATE_EN } from '../assets/asset-sheet-templates'
import { canonicalizeImageReferenceInputs, composeImageGenerationPromptDetailed as compose, type ImagePromptInput } from './image-prompt'
import { composeWorldAssetImagePrompt } from '../assets/world-asset-image-prompt'

const lines = (input: ImagePromptInput) => compose(input).prompt.split('\n')

test('has no prompt without a request', () => {
  expect(compose({ prompt: ' \n', stylePrompt: 'Gouache' })).toEqual({ prompt: '', droppedSectionIds: [], compactedSectionIds: [] })
})

/**
 * A row without a style pattern expects no style section. In the last row the full-width letter,
 * the double space and the capitals vanish in the comparison, so the style reads "red barn", which
 * the request already holds. Its section is left out, yet the lock still counts because a style
 * was given. In the third row the style is blank, so the lock has no effect.
 */
const headings = [
  { name: 'free style', input: { stylePrompt: 'Gouache' }, subject: /SOLE HIGHEST PRIORITY/u, style: /SUBORDINATE/u, locked: false },
  {
    name: 'locked style',
    input: { stylePrompt: 'Gouache', styleAuthority: 'locked' },
    subject: /NOT RENDERING MEDIUM/u,
    style: /RENDERING-MEDIUM AUTHORITY/u,
    locked: true,
  },
  { name: 'lock without a style', input: { stylePrompt: ' ', styleAuthority: 'locked' }, subject: /SOLE HIGHEST/u, locked: false },
  {
    name: 'locked style that the request already tells',
    input: { stylePrompt: 'Ｒed  Barn', styleAuthority: 'locked' },
    subject: /NOT RENDERING MEDIUM/u,
    locked: true,
  },
] as const
for (const { name, input, subject, locked, ...row } of headings) {
  test(`orders authority for a ${name}`, () => {
    const prompt = lines({ prompt: 'A red barn', ...input })
    expect(prompt[0]).toMatch(subject)
    const style = prompt.filter((line) => line.includes('VISUAL STYLE'))
    expect(style).toHaveLength('style' in row ? 1 : 0)
    if ('style' in row) expect(style[0]).toMatch(row.style)
    expect(prompt.some((line) => line.startsWith('Use the selected, frozen rendering style'))).toBe(locked)
  })
}

test('one Chinese name makes a Chinese prompt, but leaves an English sheet English', () => {
  expect(lines({ prompt: 'A portrait of 林远' })[0]).toBe('【用户图像要求｜唯一最高优先级】')
  const { prompt } = compose({ prompt: buildAssetReferencePrompt('character', '桜, a girl with short hair', 'en') })
  expect(prompt).toMatch(/^One professional character design sheet[^]*\n\nCharacter design: 桜, a girl with short hair\n\nRender all views/)
  // A full-width comma would mean that the sheet was taken for Chinese, since a Chinese sheet gets
  // the commas in its facts replaced.
  expect(prompt).not.toContain('，')
})

// The two closing contracts take 183 and 382 characters.
const room = [
  { spare: 200, dropped: ['rendering-medium-consistency'], compacted: [] },
  { spare: 400, dropped: [], compacted: ['rendering-medium-consistency'] },
  { spare: 600, dropped: [], compacted: [] },
  { spare: 0, dropped: ['subject-facts-contract', 'rendering-medium-consistency'], compacted: [] },
]
for (const { spare, dropped, compacted } of room) {
  test(`tells what found no place in ${spare} spare characters`, () => {
    const prompt = 'x'.repeat(500)
    // Only the heading, its line break and the request are required here, so the spare room goes
    // to the two contracts in turn. With 200 the first one's 183 fit and too little is left for
    // the second. With 400 about 216 remain for its 382, so it is shortened. With 600 both fit
    // whole.
    const requiredLength = '[USER IMAGE REQUEST — SOLE HIGHEST PRIORITY]\n'.length + prompt.length
    expect(compose({ prompt, maxLength: requiredLength + spare })).toMatchObject({
      droppedSectionIds: dropped,
      compactedSectionIds: compacted,
    })
  })
}

test('fails when what the user asked for does not fit', () => {
  const message = 'Image subject, style, reference, and layout requirements exceed the 10000-character model limit.'
  // The limit counts the heading too: 10000 characters would just fit by themselves, but the
  // heading pushes them over, and required text is refused rather than cut.
  expect(() => compose({ prompt: 'x'.repeat(10000) })).toThrow(message)
})

test('keeps the layout of a prompt with marked facts below them', () => {
  const prompt = 'Square image\nAsset subject and visual facts: a red barn\n\n[MULTI-VIEW LAYOUT REQUIREMENTS]\nTwo views'
  // The facts are lifted out of the middle, and what stood above and below them joins up as the
  // layout, without its old heading.
  const [subjectHeading, facts, layoutHeading, instruction, ...layout] = lines({ prompt })
  expect([subjectHeading, facts, layoutHeading]).toEqual([
    '[ASSET SUBJECT FACTS — SOLE HIGHEST PRIORITY]',
    'a red barn',
    '[ASSET OUTPUT FORMAT — SUBORDINATE TO SUBJECT FACTS]',
  ])
  expect(instruction).toMatch(/subject facts win/u)
  expect(layout.slice(0, 2)).toEqual(['Square image', 'Two views'])
  expect(lines({ prompt, preserveSubjectPrompt: true }).slice(0, 2)).toEqual([
    '[USER IMAGE REQUEST — SOLE HIGHEST PRIORITY]',
    'Square image',
  ])
})

test('takes any request for a sheet as its facts', () => {
  const [first, second] = compose({ prompt: 'A character sheet of a pirate' }).prompt.split('\n\n')
  expect(first).toBe('Character design: A character sheet of a pirate')
  expect(second).toMatch(/^Render all views as one consistently styled character design\./u)
})

test('rebuilds an older layout of ours around the same facts', () => {
  const older = [
    'Asset subject and visual facts: copper lamp, photorealistic',
    '',
    '[ASSET OUTPUT FORMAT REQUIREMENTS]',
    'Prop reference, one primary identifying view, no multi-view grid, old wording',
    'The asset name is internal binding metadata only. Old guard.',
  ].join('\n')
  const [layout, facts, style] = compose({ prompt: older, stylePrompt: 'Gouache!' }).prompt.split('\n\n')
  expect(layout).toBe(
    `${PROP_REFERENCE_TEMPLATE_EN}\n${composeWorldAssetImagePrompt({ kind: 'prop', name: 'Lamp', locale: 'en' }).split('\n').at(-1)}`,
  )
  // A given style makes the composer strip rendering words from the request, which is why
  // "photorealistic" is gone.
  expect(facts).toBe('Prop design: copper lamp')
  expect(style).toMatch(/^Art direction for the complete image: Gouache! Show one prop design/u)
  expect(compose({ prompt: older, preserveSubjectPrompt: true }).prompt).toContain('old wording')
})

test('keeps the guard against names in Chinese, also the one that tells the name', () => {
  const current = composeWorldAssetImagePrompt({ kind: 'prop', name: '铜灯', description: '旧铜灯' })
  expect(compose({ prompt: current }).prompt).toMatch(/\n资产名称只用于内部绑定，.*\n\n道具设定：旧铜灯\n/u)
  // This older guard quotes the name. It is brought to the current wording, but 「神灯」 must survive
  // in it.
  const older = `${buildAssetReferencePrompt('prop', '旧铜灯')}\n资产名称「神灯」仅用于绑定。`
  expect(compose({ prompt: older }).prompt).toMatch(/\n资产名称「神灯」只用于绑定，.*\n\n道具设定：旧铜灯\n/u)
})

// Provider adapters add no instructions of their own to a prompt that holds these phrases.
const composedSheets = [
  {
    kind: 'character',
    zh: ['人物形象设定图', '角色设定：', '横向五视图、四版块布局', '正面、严格侧面、背面'],
    en: ['character design sheet', 'Character design:', 'five views arranged in four horizontal zones', 'front, strict profile, and back'],
  },
  {
    kind: 'character',
    subjectForm: 'robot',
    zh: ['角色设定图', '角色设定：', '横向四版块布局', '正面、严格侧面、背面'],
    en: ['character sheet', 'Character design:', 'horizontal four-zone layout', 'front, strict profile, and back'],
  },
  {
    kind: 'scene',
    zh: ['正式场景设定图', '场景设定：', '只生成一张完整 16:9 场景图'],
    en: ['Official scene reference image', 'Environment design:', 'one complete 16:9 environment view'],
  },
  {
    kind: 'prop',
    zh: ['正式道具设定图', '道具设定：', '一个主要辨识视角'],
    en: ['Official prop reference image', 'Prop design:', 'one primary identifying view'],
  },
] as const
for (const { zh, en, ...asset } of composedSheets) {
  test(`shows providers that a ${'subjectForm' in asset ? asset.subjectForm : asset.kind} sheet is composed`, () => {
    for (const [locale, phrases] of Object.entries({ zh, en })) {
      // The name is the same Latin one in both languages, so the description is written in the
      // language of the sheet. A style is given so that rendering words are stripped as well, and
      // the phrases must outlast that.
      const subject = composeWorldAssetImagePrompt({ ...asset, name: 'AX', description: locale === 'zh' ? '旧铜色' : 'old copper', locale })
      const { prompt } = compose({ prompt: subject, stylePrompt: 'Gouache', styleAuthority: 'locked' })
      expect(phrases.filter((phrase) => !prompt.includes(phrase))).toEqual([])
    }
  })
}

test('names each image once and fills in what its first mention leaves open', () => {
  const references = [
    { blobHash: ' a ', url: 'https://example.org/a', label: '' },
    { url: ' ' },
    { url: 'https://example.org/b' },
    { blobHash: 'a', label: 'Lin', referenceName: null },
    { blobHash: 'c' },
    { url: ' https://example.org/b ', label: 'Pier' },
  ]
  // The limit of 2 counts different images. The entry with a blank address names none and is
  // skipped, and c comes when both places are taken. The last entry still counts, since it repeats
  // an image already kept and only adds the label that was open.
  const canonical = canonicalizeImageReferenceInputs(references as Parameters<typeof canonicalizeImageReferenceInputs>[0], 2)
  expect(JSON.parse(JSON.stringify(canonical))).toEqual([
    { blobHash: 'a', label: 'Lin', referenceName: null },
    { url: 'https://example.org/b', label: 'Pier' },
  ])
  // The marker follows the place in the merged list: the pier came third and sixth among the
  // inputs, but is image 2.
  expect(compose({ prompt: 'A barn', references: canonical }).prompt).toContain('@image2: reference reference "Pier"')
})

test.each([
  ['@Edda in a red coat on the @Beach', '@image2 in a red coat on the @image1'],
  ['@艾达穿着红色外套站在海边', '@image3穿着红色外套站在海边'],
])('"%s" tells a generator by the markers whom it means', (prompt, told) => {
  const references = ['Beach', 'Edda', '艾达'].map((name) => ({ blobHash: name, referenceName: name, mentionText: `@${name}` }))
  const composed = compose({ prompt, references }).prompt
  expect(composed).toContain(told)
  expect(composed).not.toContain('@Edda')
})
