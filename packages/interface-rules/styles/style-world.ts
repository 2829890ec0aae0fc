import { createId } from '#schema/canvas/create-id'
import { parseWorldStyle, serializeWorldStyle, type WorldStyleProfile } from '#schema/production/styles/world-style'
import type { JsonRecord } from '#schema/record-reading'
import type { WorldRecord } from '#schema/records/world'

/** An image that is in the media store already. A generated one has a source of its own. */
export interface StyleReference {
  blobHash: string
  fileName: string
  previewUrl?: string
  mimeType?: string
  sizeBytes?: number
  generationSource?: JsonRecord
  prompt?: string
}

/** The look that the user has chosen for a world that doesn't exist yet. */
export interface StyleSelection {
  presetId?: string
  name: string
  stylePrompt: string
  negativePrompt?: string | undefined
  styleReference?: StyleReference | undefined
}

// They tie a world to the request that made it, so that a repeated request makes no second one.
export const creationOperationKey = 'creationOperationId'
const creationSelectionKey = 'creationSelection'

export const scriptStyleWorldCreationId = (projectId: string, scriptWindowId: string) => `script-style-world:${projectId}:${scriptWindowId}`

export function isScriptStyleWorldForNode(world: WorldRecord, projectId: string, scriptWindowId: string): boolean {
  return world.style[creationOperationKey] === scriptStyleWorldCreationId(projectId, scriptWindowId)
}

/** The style record of a world with only this look. For the selection that `stored` was made of, it comes out the same. */
export function createSelectedWorldStyle(selection: StyleSelection, operationId: string, stored: JsonRecord | undefined) {
  const signature = createStyleSelectionSignature(selection)
  const existing = stored?.[creationSelectionKey] === signature ? parseWorldStyle(stored).profiles[0] : undefined
  const profile = existing ?? createStyleProfile(selection)
  // Beside the serialised style, which keeps no key that it doesn't know.
  const marks = { [creationOperationKey]: operationId, [creationSelectionKey]: signature }
  return { profile, style: { ...serializeWorldStyle({ defaultProfileId: profile.id, profiles: [profile] }), ...marks } }
}

function createStyleSelectionSignature({ presetId, name, stylePrompt, negativePrompt, styleReference }: StyleSelection): string {
  return JSON.stringify([presetId, name, stylePrompt, negativePrompt, styleReference?.blobHash])
}

function createStyleProfile({ presetId, name, stylePrompt, negativePrompt, styleReference }: StyleSelection): WorldStyleProfile {
  const now = new Date().toISOString()
  const styleRefBlobs = styleReference ? [styleReference.blobHash] : []
  return {
    id: createId('style-profile'),
    name,
    preset: presetId,
    stylePrompt,
    negativePrompt,
    styleRefBlobs,
    createdAt: now,
    updatedAt: now,
  }
}
