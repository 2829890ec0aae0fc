import { findVideoSourceShot, listMissingWorldReferences } from '#schema/canvas/generation-inputs/index'
import { asNode } from '#schema/canvas/node-data'
import { listReferredEntityIds, listShotEntityIds } from '#schema/canvas/removed-references'
import { planVideoOrder } from '#schema/canvas/video-order/planned-order'
import type { GeneratedScript } from '#schema/production/generated-script'
import { normalizeReferencePolicy } from '#schema/production/reference-policy'
import type { ShotPatch, ShotRecord } from '#schema/production/shots/shot'
import { extractDialogueSpeakerLabels, maskQuotedDialogue } from '#schema/production/voices/dialogue'
import { findNonOverlappingAssetNames } from '#schema/prompts/mentions/asset-name-search'
import { withoutLine } from '#schema/prompts/told-lines'
import { toText, toTexts } from '#schema/record-reading'
import type { WorldBundle } from '#schema/records/world'
import { splitFormName } from '#schema/scripts/assets/character-forms'
import { listPlayedRows } from '#schema/scripts/assets/looks-of-scene'
import { getScriptAssetCandidates, listMentionableNames } from '#schema/scripts/mentions/mention-candidates'
import type { LocalStore } from '../../store'
import { resolveMcpVideoEntities } from '../generation/request-entities'
import { readListedReferences } from '../generation/shot-policy'
import { agentReferenceId } from './episode-canvas'
import { findWindow, requireCanvas } from './project-canvas'
import { isUsersFilm } from './users-film'
import { placeVideoNode, resolveVideoCanvasTarget } from './video-target'

interface Listed {
  id: string
  name: string
}

/**
 * What is sent with a shot's clip and its agent may not mean, after a change of its words or its list. Whoever and whatever a shot lists comes
 * into its clip, also when its words neither name them, in whatever look, nor let them speak. What the agent has listed in the same call is
 * meant, and what it has taken off the list isn't.
 */
export function warnOfUnmeantAssets(store: LocalStore, before: ShotRecord, given: ShotPatch): string | undefined {
  const shotId = before.id
  const { shot, episode, worldBundle: world } = resolveMcpVideoEntities(store, { shotId })
  const target = resolveVideoCanvasTarget(store, { shotId })
  if (!shot || !episode || !world || !target) return undefined
  const { document, windowId } = placeVideoNode(store, requireCanvas(store, episode.projectId), target, { shotId, prompt: shot.prompt })
  const clip = asNode(findWindow(document, windowId), 'video-generation')!
  const { references = [] } = planVideoOrder(clip, { document, world }) ?? {}
  const sentIds = references.map(({ kind, entityId }) => kind === 'image' && entityId)
  const undrawn = listMissingWorldReferences(clip.data, world).map(({ name }) => name)
  const isSent = ({ id, name }: Listed) => sentIds.includes(id) || undrawn.includes(name)
  // A storyboard of the user's tells itself who and what is seen, whatever an agent lists.
  const isOfUser = isUsersFilm(document, episode)

  const { script, shot: row } = findVideoSourceShot(clip.data, document) ?? {}
  // Whom somebody only speaks of isn't there.
  const listNamed = (told: ShotRecord) => {
    const words = [maskQuotedDialogue(withoutLine(told)), ...extractDialogueSpeakerLabels(told.dialogue)].join('\n')
    return listNamedIds(words, world, script)
  }
  const named = listNamed(shot)
  // An order has already stored the prompt that comes with it.
  const namedBefore = before.prompt === shot.prompt ? [] : listNamed(before)
  const added = listIds(given)
  const takenOff = given.referencePolicy ? normalizeReferencePolicy(before.referencePolicy).propRefs.map(({ id }) => id) : []
  const listed = listIds({ referencePolicy: readListedReferences(shot), sceneId: shot.sceneId }).filter((id) => !added.includes(id))
  // Few prompts repeat where they play and what is there. Only another place or thing that they name now may stand for the listed one.
  const isAnother = ({ id }: Listed) => named.includes(id) && ![...listed, ...namedBefore].includes(id)
  const [scenes, props] = [world.scenes, world.props].map((assets) =>
    assets.some(isAnother) ? assets : assets.filter(({ id }) => takenOff.includes(id)),
  )
  const meant = [...named, ...added]
  const unnamed = [...world.characters, ...scenes!, ...props!].filter(
    (asset) => isSent(asset) && (isOfUser || listIds(shot).includes(asset.id)) && !meant.includes(asset.id),
  )
  const removed = toTexts(clip.data.removedEntityIds)
  const shownIds = listShotEntityIds(clip.data, document).filter((id) => !removed.includes(id))
  const usualLooks = given.prompt && isOfUser ? listUsualLooks(world, shownIds, isSent) : []
  const frames = row && isOfUser ? listPlayedRows({ shots: [row] }).map(({ cut }) => toText(cut.visualDescription)) : []
  const framedIds = listNamedIds(frames.join('\n'), world, script)
  const remedyFor = ({ id }: Listed) => {
    if (framedIds.includes(id)) return 'write the frames of its rows without them, and the prompt again in the same call'
    const isListedByAgent = !isOfUser || row?.mentionRefs?.some((mention) => mention.id === agentReferenceId(id))
    if (!isListedByAgent) return "ask the user to remove them from the clip's references"
    return `call update_shot with the same referencePolicy without them${id === shot.sceneId ? ', and with another sceneId or null' : ''}`
  }
  const warnings = [
    ...[...new Set(unnamed.map(remedyFor))].map((remedy) => {
      const names = unnamed.filter((asset) => remedyFor(asset) === remedy).map(({ name }) => name)
      return `The prompt doesn't name ${names.join(', ')}, but the shot lists them, so their pictures are sent with its clip. If they aren't to be seen, ${remedy}.`
    }),
    ...usualLooks.map(
      ([look, usual]) =>
        `The storyboard shows ${look}, but the prompt's @${usual} sends the usual look. To keep the other, write @${look}.`,
    ),
  ]
  return warnings.join('\n') || undefined
}

/** Of the looks that a clip shows by its storyboard, those whose person it is sent in the usual one, each with that one's name. */
function listUsualLooks({ characters }: WorldBundle, shownIds: readonly string[], isSent: (asset: Listed) => boolean): [string, string][] {
  return characters.flatMap((look) => {
    const usual = characters.find(({ name }) => name === splitFormName(look.name)?.person)
    const isTakenOff = usual && shownIds.includes(look.id) && !isSent(look) && isSent(usual)
    return isTakenOff ? [[look.name, usual.name]] : []
  })
}

const listIds = ({ referencePolicy, sceneId }: ShotPatch) => [...listReferredEntityIds({ referencePolicy }), sceneId]

/** By any name that the storyboard knows. Somebody in another coat is the same, but a kitchen isn't its house. */
function listNamedIds(words: string, { characters, scenes, props }: WorldBundle, script: GeneratedScript | undefined): string[] {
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
