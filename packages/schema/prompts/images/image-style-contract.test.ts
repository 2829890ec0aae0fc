/*
 * Checks that a request is composed only in the style that its contract froze, and that pictures
 * and markers stay in step. Shared fields and a request builder supply a valid case, from which
 * the refusals start. Differences that are only blanks or repeats must give the same contract.
 */
import { expect, test } from 'vitest'
import { createImageStyleContract, type ImageStyleContract, type ImageStyleContractFields } from './image-style-contract'
import { enforceImageGenerationStyleContract } from './image-style-enforcement'

const fields: ImageStyleContractFields = {
  locale: 'en',
  selectionMode: 'inherit_world',
  profileId: 'p1',
  assetKind: 'prop',
  subjectPrompt: 'A brass compass like @image2',
  stylePrompt: 'Ink wash',
  styleNegativePrompt: 'gloss',
  styleReferenceBlobHashes: ['look'],
}
const image = (blobHash: string, referenceRole?: 'reference' | 'prop') => ({ blobHash, referenceRole })
/**
 * Changes to the contract are laid over the finished one, so its fingerprint stays that of the
 * untouched fields. That is what makes a changed style or language detectable.
 */
const request = (contract: Partial<ImageStyleContract> = {}, change: object = {}) => ({
  prompt: '',
  targetKind: 'prop_ref',
  referenceImages: [image('look'), image('compass', 'prop')],
  styleContract: { ...createImageStyleContract(fields), ...contract } as ImageStyleContract,
  ...change,
})

test('composes the prompt in the frozen style, without the style images', () => {
  const enforced = enforceImageGenerationStyleContract(request({}, { generationSource: { seed: 4 } }))
  expect(enforced.prompt).toContain('A brass compass like @image1')
  expect(enforced.prompt).toContain('Ink wash')
  expect(enforced).toMatchObject({
    referenceImages: [{ blobHash: 'compass' }],
    styleContract: { subjectPrompt: 'A brass compass like @image1' },
    generationSource: {
      seed: 4,
      prompt: enforced.prompt,
      promptComposerVersion: 'image-prompt-v25',
      styleProfileId: 'p1',
      stylePrompt: 'Ink wash',
      styleNegativePrompt: 'gloss',
      styleReferenceBlobHashes: [],
      omittedImageStyleReferenceInputCount: 1,
    },
  })
  // The subject may change afterwards; the contract stays valid.
  expect(() => enforceImageGenerationStyleContract(enforced)).not.toThrow()
  expect(enforceImageGenerationStyleContract({ prompt: 'as it is' })).toEqual({ prompt: 'as it is' })
})

/**
 * Frozen with the blank style, so its fingerprint matches. Overriding the style alone would be
 * stopped by the fingerprint check before the one for a blank style.
 */
const blank = createImageStyleContract({ ...fields, stylePrompt: ' ' })
const refused: [string, ReturnType<typeof request>, string][] = [
  ['another version', request({ version: 'v2' as never }), 'Image style contract version is unsupported.'],
  ['another language', request({ locale: 'ja' as never }), 'Image style contract locale is invalid.'],
  ['no subject', request({ subjectPrompt: ' ' }), 'Image style contract must include a profile and subject prompt.'],
  [
    'another kind of asset',
    request({}, { targetKind: 'scene_ref' }),
    'Image style contract asset kind does not match the generation target.',
  ],
  ['a changed style', request({ stylePrompt: 'Oil' }), 'Image style contract fingerprint does not match its frozen definition.'],
  ['a changed language', request({ locale: undefined }), 'Image style contract fingerprint does not match its frozen definition.'],
  ['a blank style', request(blank), 'Image style contract must include a non-empty style prompt.'],
  [
    'a frozen style image that shows the subject',
    request({}, { referenceImages: [image('look', 'prop')] }),
    'The same image cannot be both a style example and a content reference.',
  ],
  ['a subject that needs a style image', request({ subjectPrompt: 'Like @image1' }), 'The prompt refers to a removed style image.'],
]
for (const [name, contracted, message] of refused) {
  test(`refuses ${name}`, () => expect(() => enforceImageGenerationStyleContract(contracted)).toThrow(message))
}

test('repeats are merged before the ninth image cuts the list, and markers follow their pictures', () => {
  const referenceImages = ['a', 'a', 'b', 'c', 'd', 'e', 'f', 'g', 'h', 'i', 'j'].map((blobHash) => image(blobHash, 'prop'))
  // The markers point at the second a, at b and at i. Merging the two a's moves the later pictures
  // up by one, which puts i, tenth in the list, in the ninth and last place. Merging after the cut
  // would have lost it.
  const enforced = enforceImageGenerationStyleContract(
    request({ subjectPrompt: 'Like @image2, @image3 and @image10' }, { referenceImages }),
  )
  expect(enforced.styleContract.subjectPrompt).toBe('Like @image1, @image2 and @image9')
  expect(enforced.referenceImages.map(({ blobHash }) => blobHash).join('')).toBe('abcdefghi')
  // The eleventh picture, j, is still tenth after merging, so it is not sent and its marker has
  // nothing to name.
  const beyond = request({ subjectPrompt: 'Like @image11' }, { referenceImages })
  expect(() => enforceImageGenerationStyleContract(beyond)).toThrow('beyond the first 9')
})

test('blanks and repeats do not change what a contract stands for', () => {
  const untidy = { ...fields, profileId: ' p1 ', stylePrompt: 'Ink wash\n', styleReferenceBlobHashes: ['look', '', ' look '] }
  // The strict comparison also tells a missing key from an undefined one, and it covers the
  // fingerprint.
  expect(createImageStyleContract(untidy)).toStrictEqual(createImageStyleContract(fields))
})
