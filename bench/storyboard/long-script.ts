/*
 * Builds the same 300-shot script for each run from a list of picture addresses. The pictures
 * become assets that take turns as character, scene and prop; each shot names one of each, and the
 * rows are then wrapped as generation units. At the end the links between shots and the references
 * to assets are worked out from the finished script.
 */
import type { GeneratedScript } from '#schema/production/generated-script'
import { reconcileGeneratedScriptShotLinks } from '#schema/production/shots/shot-links'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { syncScriptShotAssetReferences } from '#schema/scripts/mentions/script-asset-mentions'
import { attachSingleShotTimeline } from '#schema/scripts/shots/timeline-segment'

const SHOTS = 300
/**
 * The order is shared with NAMES and with the three names picked for each shot.
 */
const KINDS = ['character', 'scene', 'prop'] as const
const NAMES = ['Keeper', 'Quay', 'Lantern']

/** A grouped script with an asset for each picture. Every second shot has its prompt. */
export function createLongScript(pictures: readonly string[]): GeneratedScript {
  // Picture 4 becomes the scene Quay 14. Counting from 10 keeps the numbers at two digits for up
  // to 90 pictures, so no name is the beginning of another.
  const assets = pictures.map((imageUrl, at) =>
    createSampleAsset({
      id: `asset-${at}`,
      kind: KINDS[at % 3],
      name: `${NAMES[at % 3]} ${at + 10}`,
      promotedEntityId: `entity-${at}`,
      imageUrl,
    }),
  )
  const rows = Array.from({ length: SHOTS }, (_, at) => {
    // With 60 assets, shot 19 takes 57 to 59 and shot 20 starts again at 0. The kinds stay in step
    // only while the number of assets is a multiple of three, and an empty list throws here.
    const names = KINDS.map((_, kind) => assets[(at * 3 + kind) % assets.length]!.name)
    return createSampleShot({
      index: at + 1,
      visualDescription: `@${names[0]} walks through the rain and lifts @${names[2]}, counting ${at + 2} windows that are still lit.`,
      lightingMood: 'Blue night, one warm lamp',
      cameraMotion: 'Slow push in',
      soundEffect: 'Steady rain',
      ...(at % 3 === 0 && { dialogueOrNarration: `${names[0]}: You kept it burning, then.`, speechMode: 'dialogue' }),
      requiredAssetNames: names,
      directorPlan: { sceneLocation: names[1], openingFrame: 'The street is empty', closingFrame: 'The lamp is at eye level' },
    })
  })
  const shots = rows.map((row, at) => ({
    ...attachSingleShotTimeline(row),
    unitRole: 'generation_unit' as const,
    ...(at % 2 === 0 && {
      finalPrompt: `[0-6s] ${row.visualDescription} ${'Wet stone, a single amber lamp, a slow push in at eye level. '.repeat(8)}`,
      finalPromptSource: 'optimized' as const,
      finalPromptStatus: 'ready' as const,
    }),
  }))
  const [characters, scenes, props] = KINDS.map((kind) => assets.filter((asset) => asset.kind === kind))
  const fields = { title: 'The Keeper', summary: 'A keeper counts the lit windows.', characters, scenes, props, editorialShots: rows }
  return syncScriptShotAssetReferences(reconcileGeneratedScriptShotLinks(createSampleScript(shots, fields))).script
}
