/*
 * Turns a preset id into the fixed wording that holds a production to one visual medium. Both
 * lookups find the preset in the catalogue, read its renderingMedium and use that as the key into
 * a table, one for what to ask for and one for what to rule out. When the catalogue yields no
 * preset, the caller gets undefined instead of a text.
 */
import { findWorldStylePreset } from './world-style-catalogue'
import type { WorldStylePreset } from './world-style-preset'

/**
 * Taken from the preset type, so a medium added there stops both tables from compiling until each
 * has a text for it.
 */
type Medium = WorldStylePreset['renderingMedium']

/**
 * The contracts exclude one another: live_action demands a photographed look, animation an
 * unmistakably non-photographic one. Sending two together would contradict itself.
 */
export const renderingContracts: Record<Medium, string> = {
  live_action:
    'One coherent live-action photographic medium with real human performers for every subject; every person and environment looks physically photographed on a real location or a practical set; preserve natural facial asymmetry, pores, skin texture, hair strands, gravity, lens behavior and physically plausible light and materials; render fantasy elements as restrained, scene-integrated live-action film effects that never replace the photographed world; do not mix visual media',
  animation:
    'One coherent authored animation medium for every subject; design faces, silhouettes, proportions, color relationships and motion to be deliberately expressive and unmistakably non-photographic; keep character construction, line, shading and material response stable between shots; do not mix visual media',
  art: "One coherent authored art medium for every subject; rebuild faces and environments through that medium's distinctive shapes, marks, fibers and material logic with bold, decisive stylization; never a camera-real portrait under a surface filter; do not mix visual media",
}

/**
 * Mirrors the contracts: live_action rules out drawn, painted and game-like looks, while the other
 * two rule out photography and realistic faces. A change to one table usually needs its
 * counterpart checked here.
 */
export const renderingNegativePrompts: Record<Medium, string> = {
  live_action:
    'anime line art, watercolor or ink-wash rendering, painterly illustration, digital painting, concept art, comic drawing, clay figure, paper craft, stylized 3D character, game-render skin, porcelain doll skin, synthetic AI beauty face, fully CGI environment, painted fantasy backdrop, mixed visual media',
  animation:
    'live-action photography, documentary footage, photoreal human skin, realistic actor face, studio portrait photography, beauty-photo facial proportions, accidental live-action insert, generic realistic concept art, mixed visual media',
  art: 'live-action photography, photorealistic human skin, realistic actor face, studio portrait photography, beauty-photo facial proportions, camera-real portrait with a texture overlay, generic realistic concept art, generic 3D render, game-render materials, accidental mixed visual media',
}

/** What keeps a whole production in the medium of that preset. */
export function getWorldStyleRenderingContract(presetId: string | undefined): string | undefined {
  const preset = findWorldStylePreset(presetId)
  // The guard passes a missing preset on as undefined; without it, reading renderingMedium would
  // throw.
  return preset && renderingContracts[preset.renderingMedium]
}

export function getWorldStyleCategoryNegativePrompt(presetId: string | undefined): string | undefined {
  const preset = findWorldStylePreset(presetId)
  return preset && renderingNegativePrompts[preset.renderingMedium]
}
