import type { GeneratedScriptAsset } from '../production/generated-script'
import type { WorldAssetKind } from '../records/world'
import { createId } from './create-id'

export function createEmptyScriptAsset(kind: WorldAssetKind): GeneratedScriptAsset {
  const texts = { name: '', summary: '', visualDescription: '', imagePrompt: '' }
  return { id: createId(kind), kind, ...texts, visualWeight: 3, sourceEvidence: [], independentIdentity: true }
}
