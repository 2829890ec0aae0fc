import { listRowIds } from '#schema/production/shots/editorial-shots'
import type { LocalStore } from '../../store'
import { followChange } from './follow-change'
import { requireCanvas } from './project-canvas'
import { listStoryboards } from './written-shot'

interface AddedShot {
  call: string
  order: string | undefined
  answer: object
}

/** By episode: the last shot that was added, as its agent was told of it, and which shots there were then. */
const addedByStore = new WeakMap<LocalStore['repositories'], Map<string, AddedShot>>()

/** Whoever has lost the answer makes the call again, and gets it now. Asked once more, another shot is meant. */
export function addOnce(store: LocalStore, episodeId: string, given: object, add: () => object): object {
  const added = addedByStore.get(store.repositories) ?? new Map<string, AddedShot>()
  addedByStore.set(store.repositories, added)
  const call = JSON.stringify(given)
  const earlier = added.get(episodeId)
  added.delete(episodeId)
  if (earlier?.call === call && earlier.order !== undefined && earlier.order === tellOrder(store, episodeId))
    return { ...earlier.answer, warning: 'Your earlier call has added this shot. Only for another one like it, make the same call again.' }
  const answer = add()
  added.set(episodeId, { call, order: tellOrder(store, episodeId), answer })
  return answer
}

const tellOrder = (store: LocalStore, episodeId: string) =>
  followChange(() => {
    const { episode, shots = [] } = store.production.getEpisode(episodeId) ?? {}
    const storyboards = episode ? listStoryboards(episode, requireCanvas(store, episode.projectId).document) : []
    return [...shots.map(({ id }) => id), ...storyboards.flatMap(({ script }) => script.shots.flatMap(listRowIds))].join()
  })
