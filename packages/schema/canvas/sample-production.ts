import { createTovanAssetUrl } from '../blob-hash'
import type { GeneratedScript, GeneratedScriptShot } from '../production/generated-script'
import { reconcileGeneratedScriptShotLinks } from '../production/shots/shot-links'
import type { JsonRecord } from '../record-reading'
import { attachSingleShotTimeline } from '../scripts/shots/timeline-segment'
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { asNode } from './node-data'
import { createSampleProduction } from './sample-canvas'

/**
 * For measurements: a production with all the texts and generation data that the studio stores with it, which are nearly all of its size.
 * Its files have hashes of their own, and none of them exists.
 */
export function createStoredProduction(windowCount: number, shotsPerScript?: number): CanvasDocument {
  const document = createSampleProduction(windowCount, shotsPerScript)
  const scripts = new Map<string, GeneratedScript>()
  for (const window of document.windows) {
    const script = asNode(window, 'script')?.data.script
    if (script) scripts.set(window.id, completeScript(script))
  }
  const shots = new Map([...scripts.values()].flatMap((script) => script.shots.map((shot) => [shot.id, shot])))
  const complete = ({ id, type, data }: CanvasWindow, index: number): JsonRecord => {
    if (type === 'script') return { ...data, script: scripts.get(id) }
    if (type === 'world-asset') return { ...data, ...createAssetImage(index) }
    if (type === 'image-generation') return { ...data, ...createPictureData(index, id, String(data.prompt)) }
    const shot = type === 'video-generation' ? shots.get(String(data.sourceScriptShotId)) : undefined
    return shot ? { ...data, ...createVideoData(index, id, shot) } : data
  }
  return { ...document, windows: document.windows.map((window, index) => ({ ...window, data: complete(window, index) })) }
}

function completeScript(script: GeneratedScript): GeneratedScript {
  const rows = script.shots.map((shot) => {
    const soundEffect = 'Steady rain on slate, a gutter running over, one shutter that knocks against its frame'
    const row = { ...shot, soundEffect, directorPlan: { ...shot.directorPlan, ...DIRECTOR_PLAN } }
    return { ...row, finalPrompt: createPrompt(row) }
  })
  const shots = rows.map((row) => ({
    ...attachSingleShotTimeline(row),
    unitRole: 'generation_unit' as const,
    finalPrompt: row.finalPrompt,
    finalPromptSource: 'optimized' as const,
    finalPromptStatus: 'ready' as const,
  }))
  return reconcileGeneratedScriptShotLinks({ ...script, shots, editorialShots: rows })
}

const STYLE = `Low-key live-action thriller photography, one hard source from the side or above, faces half in shadow with a clear catchlight, long
cut shadows, smoke-thin air, desaturated gray-green and cold blue with sodium yellow at the edges, matte skin with sweat and pores, worn leather,
wet stone and scratched paint, fine grain. One coherent photographic medium with real performers for every subject; every person and environment
looks physically photographed on a real location or a practical set; preserve natural facial asymmetry, pores, skin texture, hair strands, gravity,
lens behavior and physically plausible light and materials; render fantasy elements as restrained effects that never replace the photographed world.`
const EXCLUSIONS = `even bright lighting, cheerful color, crushed black without detail, glossy skin, horror make-up, heavy vignette, blue filter over
everything, decorative fog, anime line art, watercolor or ink-wash rendering, painterly illustration, digital painting, concept art, comic drawing,
clay figure, paper craft, stylized 3D character, game-render skin, porcelain doll skin, synthetic AI beauty face, painted fantasy backdrop`

const SHEET = `One professional character design sheet with five views arranged in four horizontal zones. The left zone holds two facial close-ups and takes
about 40% of the image width: on top, a front portrait with the face square to the camera and both eyes looking straight into the lens; below it a
three-quarter portrait that clearly shows the brow ridge, nose bridge, cheekbones, jawline and ear. The three full-body zones to the right share the
remaining 60% in equal columns, ordered front, strict profile and back. Each is a complete head-to-toe costume view in a natural neutral stance at one
common scale, near-orthographic, with low lens distortion and correct anatomy. Every view shows the same approved model, as at a single costume fitting.
Use a pure white background with thin black dividers between zones and show only these five views, each exactly once, without any text or labels.`
const STYLE_SNAPSHOT = { stylePrompt: STYLE, styleNegativePrompt: EXCLUSIONS }

const FRAME = 'Mara stands in the centre, three steps from the lamp, facing right, umbrella in her left hand'
const DIRECTOR_PLAN = {
  sceneLocation: 'Salt Street, exterior, late at night, in the rain',
  sceneBeat: 'She has counted the windows every night, and tonight one of them is lit that has been dark for years.',
  dramaticPurpose: 'The habit that has kept her upright turns against her: what she waited for is there, and she is afraid of it.',
  cameraAngle: 'Eye level, facing the subject',
  composition: FRAME,
  blocking: FRAME,
  openingFrame: FRAME,
  actionProgression: `[0-2s] ${FRAME}\n[2-4s] She lifts the umbrella and counts under her breath\n[4-6s] She stops at the last window and holds still`,
  closingFrame: FRAME,
  propContinuity: 'The red umbrella stays open, wet, with one bent rib',
  physicalConstraints: ['Feet stay on the ground and held things stay in hand'],
}

const hashOf = (index: number, kind: string) => `sha256:${`${index}`.padStart(64, kind)}`

/** As long as those that a model writes for clips of six seconds. */
function createPrompt({ visualDescription, shotSize, lightingMood, soundEffect }: GeneratedScriptShot): string {
  const beats = ['[0-2s] Opening', '[2-4s] Development', '[4-6s] Ending'].map((beat) =>
    [
      beat,
      'Scene: Salt Street, exterior, late at night, in the rain. Wet slate, one amber lamp, a row of shuttered houses.',
      `Framing: ${shotSize}. Camera position: eye level, facing the subject, two metres away.`,
      'Camera movement: starts still, pushes in slowly along the street, ends on a medium shot; focus stays on the subject.',
      `Frame: ${visualDescription} She shifts her weight and breathes out; the umbrella tilts and water runs off its bent rib.`,
      `SFX: ${soundEffect}`,
      `Lighting: ${lightingMood}. Warm lamplight from the left, blue shadows, reflections that break up in the puddles.`,
    ].join('\n'),
  )
  return beats.join('\n')
}

/** What the node of a World's asset holds of its picture, and of how that was made. */
function createAssetImage(index: number): JsonRecord {
  const previewBlobHash = hashOf(index, 'c')
  const prompt = `A woman of forty, narrow face, grey eyes, short dark hair, navy wool coat, worn boots.\n${SHEET}`
  const fullPrompt = `${prompt}\nArt direction for the complete image: ${STYLE}`
  const generationSource = {
    ...{ targetKind: 'character_sheet', prompt: fullPrompt, submittedPrompt: fullPrompt, originalPrompt: prompt },
    ...{ worldStyleSnapshot: STYLE_SNAPSHOT, nodeGenerationSettings: { prompt, imageResolution: '2K' } },
  }
  return { previewBlobHash, previewUrl: createTovanAssetUrl(previewBlobHash), generationSource }
}

/** A finished picture, with what the studio notes of its order. */
function createPictureData(index: number, windowId: string, prompt: string): JsonRecord {
  const imageBlobHash = hashOf(index, '0')
  const fullPrompt = `${prompt}\n\nArt direction for the complete image: ${STYLE}`
  const generationSource = {
    ...{ source: 'canvas_image_generation', windowId, prompt: fullPrompt, originalPrompt: prompt, submittedPrompt: fullPrompt },
    ...{ provider: 'cloud', aspectRatioId: '16:9', worldStyleSnapshot: STYLE_SNAPSHOT },
    nodeGenerationSettings: { prompt, aspectRatioId: '16:9', imageResolution: '2K' },
  }
  return { imageBlobHash, imageUrl: createTovanAssetUrl(imageBlobHash), generationSource }
}

/** The finished clip of a shot, with what the studio notes of its order: most of a canvas's size. */
function createVideoData(index: number, windowId: string, shot: GeneratedScriptShot): JsonRecord {
  const videoBlobHash = hashOf(index, 'f')
  const prompt = shot.finalPrompt ?? shot.visualDescription
  const promptContext = {
    ...{ storyTitle: 'The Keeper', genre: 'Drama', tone: 'Restrained and warm', storyConstraints: `Avoid: ${EXCLUSIONS}` },
    ...{ ...STYLE_SNAPSHOT, visualDescription: prompt, shotSize: shot.shotSize },
    ...{ lightingMood: shot.lightingMood, cameraMotion: shot.cameraMotion, expectedCharacterNames: shot.requiredAssetNames },
  }
  const referenceMedia = shot.referencedAssetIds.map((id, at) => ({
    ...{ blobHash: hashOf(at, 'c'), label: id, sourceWindowId: id, sourceKind: 'canvas_image_generation' },
    ...{ referenceRole: 'character', referenceName: id, mentionText: `@${id}`, worldId: 'world', worldEntityType: 'character' },
  }))
  const settings = {
    ...{ aspectRatioId: '16:9', generateAudio: true, voiceMode: 'voice_reference', videoModel: 'bytedance/seedance-2-fast' },
    ...{ videoResolution: '720p', videoDurationSeconds: 6, frameGenerationMode: 'multi_reference' },
  }
  const fullPrompt = `${prompt}\nWorld visual style: ${STYLE}\nStyle exclusions: ${EXCLUSIONS}`
  return {
    ...{ ...settings, prompt, sourceScriptPrompt: prompt, promptContext },
    ...{ videoBlobHash, resultUrl: createTovanAssetUrl(videoBlobHash) },
    assembledReferences: { shotId: shot.id, ...STYLE_SNAPSHOT, references: referenceMedia, warnings: [] },
    generationSource: {
      ...{ source: 'canvas_video_generation', windowId, prompt: fullPrompt, originalPrompt: prompt, promptContext, referenceMedia },
      ...{ providerPrompt: `Reference bindings (upload order):\n${fullPrompt}`, generationContract: shot.generationContract },
      nodeGenerationSettings: { ...settings, prompt, promptContext },
    },
  }
}
