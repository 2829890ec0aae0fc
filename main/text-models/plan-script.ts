import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'

export type PlannedShot = Pick<GeneratedScriptShot, 'id' | 'index' | 'durationSeconds' | 'editorialDurationSeconds'> & {
  visualDescription?: string
}

/** Gives a plan for an existing storyboard the shape that every script result has. */
export function createPlanScript(title: string, summary: string, shots: readonly PlannedShot[]): GeneratedScript {
  const blank = { visualDescription: '', shotSize: '', lightingMood: '', cameraMotion: '', finalPromptStatus: 'pending' } as const
  return {
    title,
    summary,
    characters: [],
    scenes: [],
    props: [],
    shots: shots.map((shot) => ({ ...blank, ...shot, referencedAssetIds: [] })),
  }
}
