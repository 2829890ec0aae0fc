import { type GeneratedScript, type GeneratedScriptShot, mapShotTexts } from '#schema/production/generated-script'
import { clamp } from '#schema/record-reading'

export type PlannedShot = Pick<GeneratedScriptShot, 'id' | 'index' | 'durationSeconds' | 'editorialDurationSeconds'> & {
  visualDescription?: string
}

/** Gives a plan for an existing storyboard the shape that every script result has. */
export function createPlanScript(title: string, summary: string, shots: readonly PlannedShot[]): GeneratedScript {
  const blank = { ...mapShotTexts(() => ''), finalPromptStatus: 'pending' } as const
  return {
    title,
    summary,
    characters: [],
    scenes: [],
    props: [],
    shots: shots.map((shot) => ({ ...blank, ...shot, referencedAssetIds: [] })),
  }
}

/** A plan that is cut off is paid for and of no use, so that a long storyboard gets more than the usual limit. */
export function planTokenBudget(configured: number, sourceText: string, minimum: number, usual: number, tokensPerRow: number): number {
  const rowCount = sourceText.match(/^\[SHOT_\d+\]$/gmu)?.length ?? 0
  return clamp(configured, minimum, Math.max(usual, rowCount * tokensPerRow))
}
