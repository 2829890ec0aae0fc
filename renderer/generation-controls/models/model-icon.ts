import {
  AudioWaveform,
  Box,
  Brush,
  Clapperboard,
  Eraser,
  Film,
  Hexagon,
  type LucideIcon,
  Mountain,
  Orbit,
  Plug,
  Server,
  Sparkle,
  Split,
  Sprout,
  Type,
} from 'lucide-react'
import { createElement } from 'react'
import { isLocalByokProviderId, type LocalByokProviderId } from '#schema/generation/own-key-providers'

// Plain glyphs that tell families apart. None is anybody's logo.

const PROVIDER_GLYPHS: Record<LocalByokProviderId, LucideIcon> = {
  custom: Server,
  gemini: Sparkle,
  openrouter: Split,
  kie: Plug,
  openai: Hexagon,
  runway: Clapperboard,
  volcengine: Mountain,
  seedream: Sprout,
}
const providerGlyph = (provider: string | undefined) => (isLocalByokProviderId(provider) ? PROVIDER_GLYPHS[provider] : undefined)

/** The first that occurs in a model's id or name counts. */
const FAMILY_GLYPHS: [RegExp, LucideIcon][] = [
  [/youchuan|悠船|midjourney/, Brush],
  [/seedream|seedance|video-model-1/, Sprout],
  [/hailuo|minimax/, AudioWaveform],
  [/happy-?horse|video-model-3/, Film],
  [/wan/, Orbit],
  [/runway|video-model-2/, Clapperboard],
  [/gemini|script-model-1/, Sparkle],
  [/ideogram|image-edit-1|masked image/, Type],
  [/recraft|image-remove-background|remove background/, Eraser],
  [/gpt|openai|image-model-1/, Hexagon],
]

interface GlyphLook {
  size?: number
  className?: string
}

export function ProviderIcon({ provider, size = 16, className }: GlyphLook & { provider: string | undefined }) {
  const glyph = providerGlyph(provider)
  return glyph ? createElement(glyph, { size, className }) : null
}

interface ModelIconProps extends GlyphLook {
  modelId?: string | undefined
  modelName?: string | undefined
  provider?: string | undefined
}

export function ModelIcon({ modelId = '', modelName = '', provider, size = 16, className }: ModelIconProps) {
  const text = `${modelId} ${modelName}`.toLowerCase()
  const glyph = FAMILY_GLYPHS.find(([words]) => words.test(text))?.[1] ?? providerGlyph(provider) ?? Box
  return createElement(glyph, { size, className })
}
