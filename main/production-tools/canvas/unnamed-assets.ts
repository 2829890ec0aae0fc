import { findVideoSourceShot, listMissingWorldReferences } from '#schema/canvas/generation-inputs/index'
import { asNode } from '#schema/canvas/node-data'
import { listReferredEntityIds } from '#schema/canvas/removed-references'
import { planVideoOrder } from '#schema/canvas/video-order/planned-order'
import type { GeneratedScript } from '#schema/production/generated-script'
import type { ShotPatch, ShotRecord } from '#schema/production/shots/shot'
import { extractDialogueSpeakerLabels, maskQuotedDialogue } from '#schema/production/voices/dialogue'
import { findNonOverlappingAssetNames } from '#schema/prompts/mentions/asset-name-search'
import { withoutLine } from '#schema/prompts/told-lines'
import type { WorldBundle } from '#schema/records/world'
import { splitFormName } from '#schema/scripts/assets/character-forms'
import { getScriptAssetCandidates, listMentionableNames } from '#schema/scripts/mentions/mention-candidates'
import type { LocalStore } from '../../store'
import { resolveMcpVideoEntities } from '../generation/request-entities'
import { readListedReferences } from '../generation/shot-policy'
import { findWindow, requireCanvas } from './project-canvas'
import { isUsersFilm } from './users-film'
import { placeVideoNode, resolveVideoCanvasTarget } from './video-target'

/**
 * Whoever and whatever a shot lists comes into its clip, also when its words neither name them, in whatever look, nor let them speak. What
 * the agent has listed in the same call is meant.
 */
export function warnOfUnnamedAssets(store: LocalStore, shotId: string, given: ShotPatch): string | undefined {
  const { shot, episode, worldBundle: world } = resolveMcpVideoEntities(store, { shotId })
  const target = resolveVideoCanvasTarget(store, { shotId })
  if (!shot || !episode || !world || !target) return undefined
  const { document, windowId } = placeVideoNode(store, requireCanvas(store, episode.projectId), target, { shotId, prompt: shot.prompt })
  const clip = asNode(findWindow(document, windowId), 'video-generation')!
  const { references = [] } = planVideoOrder(clip, { document, world }) ?? {}
  const sentIds = references.map(({ kind, entityId }) => kind === 'image' && entityId)
  const undrawn = listMissingWorldReferences(clip.data, world).map(({ name }) => name)
  // A storyboard of the user's tells itself who and what is seen, whatever an agent lists.
  const isOfUser = isUsersFilm(document, episode)

  const { script } = findVideoSourceShot(clip.data, document) ?? {}
  const named = listNamedIds(shot, world, script)
  const added = listIds(given)
  const listed = listIds({ referencePolicy: readListedReferences(shot), sceneId: shot.sceneId }).filter((id) => !added.includes(id))
  // Few prompts repeat where they play and what is there. Only another place or thing may stand for the listed one.
  const isAnother = ({ id }: { id: string }) => named.includes(id) && !listed.includes(id)
  const [scenes, props] = [world.scenes, world.props].map((assets) => (assets.some(isAnother) ? assets : []))
  const meant = [...named, ...added]
  const unnamed = [...world.characters, ...scenes!, ...props!].filter(
    ({ id, name }) => (sentIds.includes(id) || undrawn.includes(name)) && (isOfUser || listIds(shot).includes(id)) && !meant.includes(id),
  )
  if (unnamed.length === 0) return undefined
  const place = unnamed.some(({ id }) => id === shot.sceneId) ? ', and with another sceneId or null' : ''
  const remedy = isOfUser
    ? "ask the user to remove them from the clip's references"
    : `call update_shot with the same referencePolicy without them${place}`
  const names = unnamed.map(({ name }) => name).join(', ')
  return `The prompt doesn't name ${names}, but the shot lists them, so their pictures are sent with its clip. If they aren't to be seen, ${remedy}.`
}

const listIds = ({ referencePolicy, sceneId }: ShotPatch) => [...listReferredEntityIds({ referencePolicy }), sceneId]

/** By any name that the storyboard knows. Somebody in another coat is the same, but a kitchen isn't its house. */
function listNamedIds(shot: ShotRecord, { characters, scenes, props }: WorldBundle, script: GeneratedScript | undefined): string[] {
  // Whom somebody only speaks of isn't there.
  const words = [maskQuotedDialogue(withoutLine(shot)), ...extractDialogueSpeakerLabels(shot.dialogue)].join('\n')
  const known = script ? getScriptAssetCandidates(script) : []
  const subjectOf = (name: string) => splitFormName(name)?.person ?? name
  const names = [...characters, ...scenes, ...props].flatMap(({ id, name }) =>
    [name, ...known.filter(({ promotedEntityId }) => promotedEntityId === id).flatMap(listMentionableNames)]
      .flatMap((called) => [called, subjectOf(called)])
      .map((called) => ({ id, called })),
  )
  const allNames = names.map(({ called }) => called)
  const found = findNonOverlappingAssetNames(words, allNames).map(({ label }) => subjectOf(label))
  return names.flatMap(({ id, called }) => (found.includes(called) ? id : []))
}
