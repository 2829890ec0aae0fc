import { parseAspectRatio } from '#schema/generation/media-aspect-ratios'
import { isSeedreamLiteModel } from '#schema/generation/image-models'

type Sizes = Partial<Record<string, Record<string, readonly [width: number, height: number]>>>

/** As documented, for landscape shapes. */
const LITE: Sizes = {
  '2K': { '1:1': [2048, 2048], '4:3': [2304, 1728], '3:2': [2496, 1664], '16:9': [2848, 1600], '21:9': [3136, 1344] },
  '3K': { '1:1': [3072, 3072], '4:3': [3456, 2592], '3:2': [3744, 2496], '16:9': [4096, 2304], '21:9': [4704, 2016] },
  '4K': { '1:1': [4096, 4096], '4:3': [4704, 3520], '3:2': [4992, 3328], '16:9': [5504, 3040], '21:9': [6240, 2656] },
}
const PRO: Sizes = {
  '1K': { '1:1': [1024, 1024], '4:3': [1152, 864], '3:2': [1248, 832], '16:9': [1424, 800], '21:9': [1568, 672] },
  '1.5K': { '1:1': [1536, 1536], '4:3': [1792, 1344], '3:2': [1872, 1248], '16:9': [2048, 1152], '21:9': [2352, 1008] },
  '2K': { '1:1': [2048, 2048], '4:3': [2368, 1776], '3:2': [2496, 1664], '16:9': [2816, 1584], '21:9': [3136, 1344] },
}
const STEP = 16

/** Given only a resolution, the model would choose the shape itself. */
export function seedreamImageSize(model: string, resolution: string, aspectRatio: string | undefined): string {
  const ratio = parseAspectRatio(aspectRatio)
  const sizes = (isSeedreamLiteModel(model) ? LITE : PRO)[resolution]
  if (!aspectRatio || !ratio || !sizes) return resolution
  const [landscape, isPortrait] = ratio < 1 ? [aspectRatio.split(':').reverse().join(':'), true] : [aspectRatio, false]
  const [width, height] = sizes[landscape] ?? sizeOfArea(sizes['1:1']![0] ** 2, Math.max(ratio, 1 / ratio))
  return isPortrait ? `${height}x${width}` : `${width}x${height}`
}

/** Any other shape works with as many pixels. */
function sizeOfArea(pixels: number, ratio: number): [width: number, height: number] {
  const width = Math.floor(Math.sqrt(pixels * ratio) / STEP) * STEP
  return [width, Math.floor(width / ratio / STEP) * STEP]
}
