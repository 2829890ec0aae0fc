import { awaitsFaceOfPerson, withFaceOfPerson } from '#schema/canvas/world-assets/character-looks'
import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import { isRecord, toRecord, toText } from '#schema/record-reading'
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
  if (typeof worldId !== 'string' || kind !== 'character' || !isNew) return request
  const listCharacters = () => store.worlds.getWorld(worldId)?.characters ?? []
  const findCharacter = () => listCharacters().find(({ id }) => id === entityId)

  for (let character = findCharacter(); character && isWanted(); character = findCharacter()) {
    const statuses = readStatuses(store, worldId)
    if (!awaitsFaceOfPerson(listCharacters(), character, ({ id }) => statuses.get(id))) break
    await nextChange(store)
  }
  return { ...request, referenceImages: withFaceOfPerson(referenceImages, listCharacters(), findCharacter()) }
}

/** Another project's canvas may never tell how its run has ended. */
function readStatuses({ worlds, settings }: FaceStore, worldId: string): Map<string, string> {
  const here = [null, settings.getActiveProjectId()]
  const states = worlds.listWorldAssetGenerationStates(worldId).filter(({ sourceProjectId }) => here.includes(sourceProjectId))
  return new Map(states.map(({ entityId, state }) => [entityId, toText(state.status)]))
}

/** Not only of this World: a run also counts no more once its project was left or deleted. */
function nextChange(store: FaceStore): Promise<void> {
  return new Promise((resolve) => {
    const stop = store.subscribe(({ scope }) => {
      if (scope !== 'worlds' && scope !== 'projects' && scope !== 'settings') return
      stop()
      resolve()
    })
  })
}
