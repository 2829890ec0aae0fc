/*
 * Checks the style image rules from single references up to whole requests: what counts as a
 * style, how the remaining images are renumbered, how prompts follow, and what the request
 * functions return. Tables of cases feed loops that register one test per row, so a new case is
 * usually just a new row. The functions are called directly on small literal objects, with no
 * mocks.
 */
import { expect, test } from 'vitest'
import { BUNDLED_STYLE_IMAGE_HASHES } from './style-image-hashes'
import { rewritePromptWithoutStyleImages } from './style-image-prompts'
import { filterGenerationContentReferences, isGenerationStyleReference } from './style-images'
import { omitImageStyleReferenceMedia, omitVideoStyleReferenceMedia } from './style-media-omission'

/**
 * Taken from the bundled collection instead of being written out, so the cases below survive a
 * change of the shipped images.
 */
const [shipped = ''] = BUNDLED_STYLE_IMAGE_HASHES

const style = { blobHash: 'sha256:style', referenceRole: 'style' }
/**
 * The extra fields are spread last, so a caller can override the role.
 */
const image = (blobHash: string, fields: object = {}) => ({ blobHash, referenceRole: 'character', ...fields })

/**
 * Roles are trimmed and lowercased. In a source kind, style must stand between separators or ends,
 * which is why freestyle fails. The fourth and fifth rows find a bundled hash with spaces around
 * it, and one with capital hex digits and an encoded colon. A lone percent sign makes decoding
 * throw, so the last two rows search the address as it stands.
 */
const styleTests: [object, boolean][] = [
  [{ referenceRole: ' Style_Ref ' }, true],
  [{ sourceKind: 'world-reference:style_ref' }, true],
  [{ sourceKind: 'freestyle' }, false],
  [{ blobHash: ` ${shipped} ` }, true],
  [{ url: `tovan://blob/${encodeURIComponent(shipped.toUpperCase().replace('SHA', 'sha'))}` }, true],
  [{ url: `https://host/100%/${shipped}` }, true],
  [{ url: 'https://host/100%' }, false],
]
for (const [reference, expected] of styleTests) {
  test(`${JSON.stringify(reference)} ${expected ? 'is' : 'is not'} a style reference`, () => {
    expect(isGenerationStyleReference(reference)).toBe(expected)
  })
}

test('removes style media, renumbers the images and counts what it removed', () => {
  const voice = { blobHash: 'voice', mediaKind: 'audio' }
  const clip = { blobHash: 'clip', mediaKind: 'video', referenceRole: 'style' }
  // The clip is a style but no image, so it is removed without using up a number; the voice is
  // kept and has no number either. That leaves a as 1, the style as 2 and b as 3, which moves to
  // 2.
  const { references, imageIndexes, omittedCount } = filterGenerationContentReferences([image('a'), clip, style, voice, image('b')])
  expect(references.map(({ blobHash }) => blobHash)).toEqual(['a', 'voice', 'b'])
  expect([...imageIndexes]).toEqual([
    [1, 1],
    [2, null],
    [3, 2],
  ])
  // Counts removed media of every kind, here the clip and the style image, not just images.
  expect(omittedCount).toBe(2)
})

/**
 * Identities are compared after trimming, so the spaces in the first row don't hide the clash. In
 * the last row neither reference has a hash or an address, and such references must not be taken
 * for the same picture.
 */
const conflicts: [string, object[], string | undefined][] = [
  [
    'a style image that is content too',
    [style, image(' sha256:style ')],
    'The same image cannot be both a style example and a content reference.',
  ],
  [
    'a shipped style example as a character',
    [image(shipped)],
    'A bundled style example cannot be used as a content reference. Choose the actual subject image.',
  ],
  ['a shipped style example as a style', [{ blobHash: shipped, referenceRole: 'style' }], undefined],
  ['references without any medium', [{ referenceRole: 'style' }, { referenceRole: 'character' }], undefined],
]
for (const [name, references, message] of conflicts) {
  test(`${message ? 'refuses' : 'accepts'} ${name}`, () => {
    // Wrapped in a function because the matcher has to make the call itself to catch the error.
    const filter = () => filterGenerationContentReferences(references)
    if (message) expect(filter).toThrow(message)
    else expect(filter).not.toThrow()
  })
}

/**
 * Image 1 was the style, so images 2 and 3 move down by one. A number that isn't listed, such as
 * 9, stays as written.
 */
const first = new Map([
  [1, null],
  [2, 1],
  [3, 2],
])
/**
 * Markers keep their own spelling and spacing; just the digits change. The third row does match
 * the pattern for style lines, but survives because its number, 2, is not a removed image. In the
 * one-line bindings the style entry goes together with its separator, and the rest of the line
 * stays.
 */
const prompts: [string, string, string][] = [
  ['renumbers every marker', '@image2 meets @图片 3，@图9', '@image1 meets @图片 2，@图9'],
  [
    'drops the line that binds a style image',
    '@image1: style reference "Ink"\n@image2: character reference "Ann"',
    '@image1: character reference "Ann"',
  ],
  ['keeps the line of a content image that speaks of style', '@image2：角色参考「风格参考」', '@image1：角色参考「风格参考」'],
  [
    'drops a style entry from the English bindings',
    'References in upload order: @image1 is the style reference "Ink"; @image2 is the character reference "Ann". Keep both.',
    'References in upload order: @image1 is the character reference "Ann". Keep both.',
  ],
  [
    'drops a style entry from the Chinese bindings',
    '参考图按上传顺序绑定：@image1 为风格参考「水墨」；@image2 为角色参考「林雨」。',
    '参考图按上传顺序绑定：@image1 为角色参考「林雨」。',
  ],
]
for (const [name, prompt, expected] of prompts) {
  test(`a prompt without its style image ${name}`, () => expect(rewritePromptWithoutStyleImages(prompt, first)).toBe(expected))
}

test('refuses a prompt that still needs a style image, and leaves one alone that never had any', () => {
  // The marker stands in free text and not in a binding, so nothing drops it and renumbering meets
  // the removed image. The capital letter shows that markers match in any case.
  expect(() => rewritePromptWithoutStyleImages('Like @Image 1', first)).toThrow('The prompt refers to a removed style image.')
  // A map without a null returns the prompt at once.
  expect(rewritePromptWithoutStyleImages('Like @image9', new Map([[1, 1]]))).toBe('Like @image9')
})

test('an image request loses its style images once, however often it is checked', () => {
  const request = { prompt: '@image2', referenceImages: [style, image('a')], seed: 4 }
  const cleaned = omitImageStyleReferenceMedia(request)
  expect(cleaned).toMatchObject({
    prompt: '@image1',
    referenceImages: [image('a')],
    seed: 4,
    generationSource: { omittedImageStyleReferenceInputCount: 1, imageStyleReferencePolicy: expect.any(String) },
  })
  // The second pass finds no style image and would count 0, yet the recorded 1 has to remain.
  expect(omitImageStyleReferenceMedia(cleaned)).toEqual(cleaned)
  expect(omitImageStyleReferenceMedia({ prompt: '' })).not.toHaveProperty('referenceImages')
})

// The joined order is a, style, b, so b is image 3 although it is second in its own list, and it
// becomes image 2 once the style is gone.
test('a video request is renumbered over both of its lists, in every prompt that it carries', () => {
  const request = {
    prompt: '@image1 @image3',
    providerPromptOverride: '@image3',
    promptContext: { shots: [{ text: '@image3', seconds: 4 }] },
    referenceImages: [image('a')],
    referenceMedia: [style, image('b')],
    generationSource: { originalPrompt: '@image3', model: 'm' },
  }
  expect(omitVideoStyleReferenceMedia(request)).toMatchObject({
    prompt: '@image1 @image2',
    providerPromptOverride: '@image2',
    promptContext: { shots: [{ text: '@image2', seconds: 4 }] },
    referenceImages: [image('a')],
    referenceMedia: [image('b')],
    generationSource: { originalPrompt: '@image2', model: 'm', omittedVideoStyleReferenceInputCount: 1 },
  })
})
