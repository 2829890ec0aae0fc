import { DEFAULT_VIDEO_ASPECT_RATIO_ID, getMediaAspectRatioValue } from '../../generation/media-aspect-ratios'

export const COMPOSITION_EXPORT_PRESET_IDS = ['project', 'douyin', 'bilibili', 'xiaohongshu', 'wechat_channels'] as const
export type CompositionExportPresetId = (typeof COMPOSITION_EXPORT_PRESET_IDS)[number]

export interface OutputSize {
  width: number
  height: number
}

export interface CompositionExportPreset {
  id: CompositionExportPresetId
  /** Without one, the aspect ratio decides. */
  size?: OutputSize
  fps: number
  videoBitrate: string
  audioBitrate: string
}

const COMMON = { fps: 30, audioBitrate: '192k' }

const COMPOSITION_EXPORT_PRESETS: Readonly<Record<CompositionExportPresetId, CompositionExportPreset>> = {
  project: { id: 'project', ...COMMON, videoBitrate: '8M' },
  douyin: { id: 'douyin', size: { width: 1080, height: 1920 }, ...COMMON, videoBitrate: '10M' },
  bilibili: { id: 'bilibili', size: { width: 1920, height: 1080 }, ...COMMON, videoBitrate: '12M' },
  xiaohongshu: { id: 'xiaohongshu', size: { width: 1080, height: 1440 }, ...COMMON, videoBitrate: '10M' },
  wechat_channels: { id: 'wechat_channels', size: { width: 1080, height: 1920 }, ...COMMON, videoBitrate: '10M' },
}

const LONG_EDGE = 1920

export function getCompositionExportPreset(presetId: unknown): CompositionExportPreset {
  return COMPOSITION_EXPORT_PRESETS[COMPOSITION_EXPORT_PRESET_IDS.find((id) => id === presetId) ?? 'project']
}

/** "auto" takes the ratio of the clips. */
function getCompositionOutputSize(aspectRatioId: string | undefined, autoAspectRatioId?: string): OutputSize {
  const ratio = getMediaAspectRatioValue(aspectRatioId === 'auto' ? autoAspectRatioId : aspectRatioId, DEFAULT_VIDEO_ASPECT_RATIO_ID)
  const [width, height] = ratio >= 1 ? [LONG_EDGE, LONG_EDGE / ratio] : [LONG_EDGE * ratio, LONG_EDGE]
  return { width: toEvenDimension(width), height: toEvenDimension(height) }
}

export function getCompositionPresetOutputSize(
  presetId: unknown,
  aspectRatioId: string | undefined,
  autoAspectRatioId?: string,
): OutputSize {
  return getCompositionExportPreset(presetId).size ?? getCompositionOutputSize(aspectRatioId, autoAspectRatioId)
}

/** H.264 takes no odd sizes. */
export function toEvenDimension(pixels: number): number {
  const whole = Math.max(2, Math.round(pixels))
  return whole + (whole % 2)
}
