import { awaitsFaceOfPerson, withFaceOfPerson } from '#schema/canvas/world-assets/character-looks'
import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import { isRecord, type JsonRecord, toRecord, toText } from '#schema/record-reading'
import type { LocalStoreScope } from '#schema/records/local-store-change'
import type { CharacterRecord } from '#schema/records/world'
import type { LocalStore } from '../store'

export type FaceStore = Pick<LocalStore, 'worlds' | 'settings' | 'subscribe'>

/** The request with the face that the person has in another look. One that is being drawn is waited for, as long as this one is wanted. */
export async function takeFaceOfPerson(
  store: FaceStore,
  request: ImageGenerationRequest,
  isWanted: () => boolean,
): Promise<ImageGenerationRequest> {
  const { generationSource, referenceImages = [], resumeTaskId, cloudTaskId } = request
  const { worldId, entityId, kind } = toRecord(generationSource?.assetEditorTarget)
  const isNew = !resumeTaskId && !cloudTaskId && !isRecord(generationSource?.assetRefinement)
  if (typeof worldId !== 'string' || typeof entityId !== 'string' || kind !== 'character' || !isNew) return request
  await waitForFaceOfPerson(store, { worldId, id: entityId }, isWanted)
  const characters = listCharacters(store, worldId)
  const character = characters.find(({ id }) => id === entityId)
  return { ...request, referenceImages: withFaceOfPerson(referenceImages, characters, character) }
}

/** With `counts` only runs in such a state are waited for. */
export async function waitForFaceOfPerson(
  store: FaceStore,
  { worldId, id }: Pick<CharacterRecord, 'worldId' | 'id'>,
  isWanted: () => boolean,
  counts = (_state: JsonRecord) => true,
): Promise<void> {
  while (isWanted()) {
    const characters = listCharacters(store, worldId)
    const character = characters.find((other) => other.id === id)
    const states = readStates(store, worldId)
    const statusOf = (look: { id: string }) => [states.get(look.id) ?? {}].filter(counts).map(({ status }) => toText(status))[0]
    if (!character || !awaitsFaceOfPerson(characters, character, statusOf)) return
    await nextChange(store, isWanted)
  }
}

const listCharacters = ({ worlds }: FaceStore, worldId: string) => worlds.getWorld(worldId)?.characters ?? []

/** Another project's canvas may never tell how its run has ended. */
function readStates({ worlds, settings }: FaceStore, worldId: string): Map<string, JsonRecord> {
  const here = [null, settings.getActiveProjectId()]
  const states = worlds.listWorldAssetGenerationStates(worldId).filter(({ sourceProjectId }) => here.includes(sourceProjectId))
  return new Map(states.map(({ entityId, state }) => [entityId, state]))
}

const ENDS_OF_WAITING: ReadonlySet<LocalStoreScope> = new Set(['worlds', 'picture_runs', 'projects', 'settings'])

/** Not only of this World: a run also counts no more once its project was left or deleted. Whatever ends the wish is told as a change, too. */
function nextChange(store: FaceStore, isWanted: () => boolean): Promise<void> {
  return new Promise((resolve) => {
    const stop = store.subscribe(({ scope }) => {
      if (!ENDS_OF_WAITING.has(scope) && isWanted()) return
      stop()
      resolve()
    })
  })
}
