import { expect, test } from 'vitest'
import { contentSafetyCode } from './content-safety-code'

const messages: [message: string, refused: string | undefined][] = [
  ['OUTPUT_VIDEO.Sensitive-Content_Detected', 'OUTPUT_VIDEO_CONTENT_SAFETY'],
  ['The generated image was rejected by the provider’s content safety check.', 'OUTPUT_IMAGE_CONTENT_SAFETY'],
  ['The prompt was rejected by the provider’s content safety check.', 'PROMPT_CONTENT_SAFETY'],
  ['The prompt or reference media was rejected by the provider’s content safety check.', 'CONTENT_SAFETY'],
  ['The reference image is fine. It breaks the content policy.', 'CONTENT_SAFETY'],
  ['The prompt or requested output was rejected because it may involve copyrighted content.', 'COPYRIGHT'],
  ['Clip infringement', undefined],
]

for (const [message, refused] of messages) {
  test(`"${message}" is about ${refused ?? 'nothing that was refused'}`, () => {
    expect(contentSafetyCode(message)).toBe(refused && `GENERATION_${refused}_REJECTED`)
  })
}
