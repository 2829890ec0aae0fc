import { OpenAIImageProviderError } from './openai-image-request'

/** The studio marks what is to change with dark pixels, OpenAI with transparent ones. */
export async function createOpenAIImageEditMask(mask: Buffer, source: Buffer): Promise<Buffer> {
  const { default: sharp } = await import('sharp')
  const [{ data: pixels, info }, { autoOrient: shown }] = await Promise.all([
    sharp(mask).toColourspace('srgb').ensureAlpha().raw().toBuffer({ resolveWithObject: true }),
    sharp(source).metadata(),
  ])
  const { width, height } = info
  if (width !== shown.width || height !== shown.height) {
    throw new OpenAIImageProviderError('Image edit mask dimensions must match the source image.')
  }
  for (let at = 0; at < pixels.length; at += 4) {
    const isSelected = pixels[at + 3] === 0 || pixels[at]! + pixels[at + 1]! + pixels[at + 2]! < 384
    pixels[at] = pixels[at + 1] = pixels[at + 2] = 255
    pixels[at + 3] = isSelected ? 0 : 255
  }
  return sharp(pixels, { raw: { width, height, channels: 4 } })
    .png()
    .toBuffer()
}
