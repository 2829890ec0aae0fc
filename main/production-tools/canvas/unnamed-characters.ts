import { normalizeReferencePolicy } from '#schema/production/reference-policy'
import { extractDialogueSpeakerLabels, maskQuotedDialogue } from '#schema/production/voices/dialogue'
import { holdsAssetName } from '#schema/prompts/mentions/asset-name-search'
import { withoutLine } from '#schema/prompts/told-lines'
import { toTexts } from '#schema/record-reading'
import { splitFormName } from '#schema/scripts/assets/character-forms'
import type { LocalStore } from '../../store'
import { readMentionPolicy, resolveMcpVideoEntities } from '../generation/request-entities'
import { findWindow, requireCanvas } from './project-canvas'
import { findClipData } from './video-target'

/** Whoever is listed as seen in a shot comes into its clip, also when its words neither name them, in whatever look, nor let them speak. */
export function warnOfUnnamedCharacters(store: LocalStore, shotId: string): string | undefined {
  const { shot, episode, project, worldId, worldBundle } = resolveMcpVideoEntities(store, { shotId })
  if (!shot || !episode || !worldBundle) return undefined
  // Whom somebody only speaks of isn't there.
  const words = [maskQuotedDialogue(withoutLine(shot)), ...extractDialogueSpeakerLabels(shot.dialogue)].join('\n')
  const mentioned = readMentionPolicy(store, words, { project, worldId }).characterRefs.map(({ id }) => id)
  const removed = toTexts(findClipData(store, { shotId }).removedEntityIds)
  const listed = normalizeReferencePolicy(shot.referencePolicy).characterRefs.map(({ id }) => id)
  const unnamed = worldBundle.characters.filter(
    ({ id, name }) =>
      listed.includes(id) && ![...mentioned, ...removed].includes(id) && !holdsAssetName(words, splitFormName(name)?.person ?? name),
  )
  if (unnamed.length === 0) return undefined
  // A storyboard of the user's tells itself who is seen, whatever an agent lists.
  const isOfUser = findWindow(requireCanvas(store, episode.projectId).document, episode.sourceScriptWindowId ?? undefined) !== undefined
  const remedy = isOfUser
    ? "ask the user to remove them from the clip's references"
    : 'call update_shot with the same referencePolicy without them'
  const names = unnamed.map(({ name }) => name).join(', ')
  return `The prompt doesn't name ${names}, but the shot lists them, so their pictures are sent with its clip. If they aren't to be seen, ${remedy}.`
}
