import { trimEntityName } from '#schema/entity-names'
import { createAutomaticCharacterVoiceProfile, resolveCharacterGender } from '#schema/production/voices/voice-choice'
import { createCharacterVoiceMatchDna } from '#schema/production/voices/voice-direction'
import type { MaterializationInput } from '#schema/records/generated-world-asset'
import { type AssetCard, type WorldAssetForm, isReusableAssetPrompt } from '#interface-rules/world-assets/index'
import type { EditedAsset } from './use-edited-asset'
import type { EditorSession } from './use-editor-session'

export type AssetFormSubmission = Pick<WorldAssetForm, 'name' | 'description' | 'visualDescription' | 'imagePrompt'>

/** The texts of a form as they are stored. */
export function readAssetFormSubmission(form: WorldAssetForm, uploadedImage: boolean): AssetFormSubmission {
  const name = trimEntityName(form.name)
  const visualDescription = form.visualDescription.trim()
  const reusablePrompt = isReusableAssetPrompt(form.imagePrompt, name) ? form.imagePrompt.trim() : ''
  return { name, description: form.description.trim(), visualDescription, imagePrompt: uploadedImage ? visualDescription : reusablePrompt }
}

export function storedGender(asset: AssetCard | null | undefined) {
  return asset && 'gender' in asset.entity ? asset.entity.gender : null
}

export function resolveSubmittedCharacterGender(submission: AssetFormSubmission, asset?: AssetCard | null) {
  return resolveCharacterGender({ name: submission.name, gender: storedGender(asset), dna: voiceMatchDna(submission) })
}

/** What a save asks of the store. */
export function createSaveInput(
  {
    worldId,
    asset,
    form,
    untouchedForm,
    uploadedImage,
  }: Pick<EditedAsset, 'worldId' | 'asset' | 'form' | 'untouchedForm' | 'uploadedImage'>,
  { kind, id, pendingImage }: Pick<EditorSession, 'kind' | 'id' | 'pendingImage'>,
): MaterializationInput {
  const submission = readAssetFormSubmission(form, uploadedImage)
  const { description, visualDescription, imagePrompt } = submission
  // A card shortens names and descriptions, and another window may have changed them: only what was edited is written.
  const name = asset && form.name === untouchedForm.name ? asset.entity.name : submission.name
  const keepsDescription = Boolean(asset) && form.description === untouchedForm.description
  const gender = kind === 'character' ? resolveSubmittedCharacterGender(submission, asset) : null
  const resolveVoice = () =>
    Object.keys(form.voiceProfile).length > 0
      ? form.voiceProfile
      : { ...createAutomaticCharacterVoiceProfile({ worldId, name, gender, dna: voiceMatchDna(submission) }) }
  return {
    worldId,
    kind,
    ...(id !== null && { entityId: id }),
    reuseByName: false,
    updateIdentity: true,
    name,
    ...(!keepsDescription && { description }),
    visualDescription,
    imagePrompt,
    ...(gender && { gender }),
    ...(kind === 'character' && id === null && { voiceProfile: resolveVoice() }),
    ...(pendingImage && {
      blobHash: pendingImage.blobHash,
      mimeType: pendingImage.mimeType,
      sizeBytes: pendingImage.sizeBytes,
      label: name,
      generationSource: { source: 'local_import', previewUrl: pendingImage.previewUrl ?? '' },
      imageVersion: { source: 'uploaded', description, basePrompt: imagePrompt },
    }),
  }
}

const voiceMatchDna = ({ description, visualDescription, imagePrompt }: AssetFormSubmission) =>
  createCharacterVoiceMatchDna(description, visualDescription, imagePrompt)
