import { isRecord } from '../../record-reading'
import type { ImageIndexMap } from './style-images'

const MARKER = String.raw`@(?:image|图片|图)\s*(\d+)\b`
/** A line that binds one image, and says that it is the style. */
const STYLE_LINE = new RegExp(String.raw`^\s*${MARKER}\s*[:：].*(?:风格参考|style reference)`, 'iu')
/** A line that binds all images, and its entries for style images. */
const BINDING_LINE = /^(?:参考图按上传顺序绑定：|References in upload order:)/
const STYLE_ENTRY = new RegExp(String.raw`${MARKER}\s*(?:为风格参考「[^」]*」|is the style reference\s*"[^"]*")\s*[；;。.]?\s*`, 'giu')

/** Points a prompt's image markers at the images that are left, and drops what bound the style images. */
export function rewritePromptWithoutStyleImages(prompt: string, imageIndexes: ImageIndexMap): string {
  const isRemoved = (position: string | undefined) => imageIndexes.get(Number(position)) === null
  if (![...imageIndexes.values()].includes(null)) return prompt
  const bound = prompt
    .split('\n')
    .filter((line) => !isRemoved(STYLE_LINE.exec(line)?.[1]))
    .map((line) => (BINDING_LINE.test(line) ? line.replace(STYLE_ENTRY, (entry, position) => (isRemoved(position) ? '' : entry)) : line))
    .join('\n')
  return renumberImages(bound, (position) => {
    const index = imageIndexes.get(position)
    if (index === null) {
      throw new Error('The prompt refers to a removed style image. Remove that image reference from the prompt before generating.')
    }
    return index
  })
}

/** The highest number of an image in a prompt, or 0. While one counts its images, none may go, or the others would change places. */
export const findLastImageNumber = (prompt: string) =>
  Math.max(0, ...Array.from(prompt.matchAll(new RegExp(MARKER, 'giu')), ([, position]) => Number(position)))

/** Gives every image marker its new position; one without any stays as it is. */
export function renumberImages(prompt: string, newPositionOf: (position: number) => number | undefined): string {
  return prompt.replace(new RegExp(MARKER, 'giu'), (marker: string, position: string) => {
    const index = newPositionOf(Number(position))
    return index === undefined ? marker : `${marker.slice(0, -position.length)}${index}`
  })
}

/** The same for every text inside a value. */
export function rewritePromptContext(value: unknown, imageIndexes: ImageIndexMap): unknown {
  if (typeof value === 'string') return rewritePromptWithoutStyleImages(value, imageIndexes)
  if (Array.isArray(value)) return value.map((item) => rewritePromptContext(item, imageIndexes))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, rewritePromptContext(item, imageIndexes)]))
}
