import type { ScriptSourceRef } from '#schema/canvas/generation-inputs/node-inputs'
import type { ScriptData } from '#schema/canvas/node-data'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { findWorldStylePreset } from '#schema/production/styles/world-style-catalogue'
import { resolveWorldStyleProfile } from '#schema/production/styles/world-style-resolution'
import type { WorldBundle } from '#schema/records/world'
import type { ScriptShotGroupingCapabilities } from '#schema/scripts/grouping/shot-grouping-capabilities'

/** A lone text is the story itself. Anything else is told apart by a heading. */
export function renderScriptSourceText(refs: readonly ScriptSourceRef[]): string {
  const sources = refs.map((ref) => ({ ...ref, text: ref.text.trim() })).filter(({ text }) => text !== '')
  const isOnlyText = sources.filter(({ kind }) => kind === 'text').length === 1
  return sources.map(({ kind, title, text }) => (kind === 'text' && isOnlyText ? text : `[${kind}: ${title}]\n${text}`)).join('\n\n')
}

/** How many shots of what length the node asks for. Figures of another planning mode than the chosen one stay behind. */
export function describeScriptPacing(data: ScriptData, world: WorldBundle, limits: ScriptShotGroupingCapabilities) {
  const { shotPlanningMode = 'auto' } = data
  const inMode = (mode: typeof shotPlanningMode, figure: number | null | undefined) =>
    mode === shotPlanningMode ? (figure ?? undefined) : undefined
  const pacing = findWorldStylePreset(resolveWorldStyleProfile(world.world.style).profile?.preset)?.pacing
  return {
    shotPlanningMode,
    targetDurationSeconds: inMode('duration', data.targetDurationSeconds),
    minimumShotCount: inMode('range', data.minimumShotCount),
    maximumShotCount: inMode('range', data.maximumShotCount),
    targetShotCount: inMode('fixed', data.targetShotCount),
    generationDurationCapSeconds: limits.maxDurationSeconds,
    pacingShotSeconds: pacing?.shotSeconds[1],
    pacingSceneSeconds: pacing?.sceneSeconds[0] ?? limits.recommendedDurationSeconds,
  } satisfies Partial<ScriptGenerationRequest>
}
