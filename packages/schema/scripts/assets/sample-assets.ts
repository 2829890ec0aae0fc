import type { GeneratedScriptAsset } from '../../production/generated-script'

/** For tests: a character, unless another kind is given. */
export function createSampleAsset(fields: Partial<GeneratedScriptAsset> & { id: string; name: string }): GeneratedScriptAsset {
  return {
    kind: 'character',
    summary: '',
    visualDescription: '',
    visualWeight: 3,
    imagePrompt: '',
    sourceEvidence: [],
    independentIdentity: true,
    ...fields,
  }
}
