import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { episodeIds } from '#schema/canvas/episode-ids'
import { asNode } from '#schema/canvas/node-data'
import { renameWithWordsOnCanvas } from '#schema/canvas/renamed-assets'
import { recordReplacedWork } from '#schema/canvas/replaced-work/index'
import { mapGeneratedScripts } from '#schema/canvas/script-shots'
import type { EpisodeRecord } from '#schema/production/shots/shot'
import { toText } from '#schema/record-reading'
import type { SceneRecord } from '#schema/records/world'
import { getScriptAssetCandidates, listAssetNames } from '#schema/scripts/mentions/mention-candidates'
import { retellStories } from '#schema/scripts/shots/renamed-story'
import type { LocalStore } from '../../store'
import { listWorldEpisodes } from '../lookups'
import { settleAgentEdit } from './episode-canvas'
import { findCanvas, patchWindow, saveCanvas, withWindow } from './project-canvas'

/**
 * Gives assets other names in the texts from which a World's films are told. With a name that they have elsewhere already, nobody could take
 * that back: such texts stay as they are.
 */
export function planNamesInStories(
  store: LocalStore,
  worldId: string,
  newNames: Readonly<Record<string, string>>,
  assetNames: readonly string[],
  isCharacter: boolean,
) {
  const stories = listStories(store, worldId)
  const texts = stories.map(({ text }) => text)
  const { renamed, formerNames, isTaken } = retellStories(texts, newNames, assetNames, isCharacter)
  const changed = stories.flatMap((story, position) => (renamed[position] === story.text ? [] : { ...story, renamed: renamed[position]! }))
  return {
    isSaid: changed.length > 0,
    formerNames,
    isTaken,
    apply() {
      for (const { projectId, windowId, renamed: text } of changed) {
        const canvas = findCanvas(store, projectId)!
        const node = canvas.document.windows.find(({ id }) => id === windowId)!
        const edited = patchWindow(node, { text, ...recordReplacedWork('text-editor', node.data, { text }) })
        saveCanvas(store, canvas, settleAgentEdit(canvas.document, withWindow(canvas.document, edited)))
      }
    },
  }
}

/** The same for one asset in the shots of the user's films. Answers the words that take it back, or nothing where none could safely be changed. */
export function renameWordsInShots(
  store: LocalStore,
  { id, name, worldId }: Pick<SceneRecord, 'id' | 'name' | 'worldId'>,
  words: Readonly<Record<string, string>>,
): Record<string, string> | undefined {
  const formerWords = Object.fromEntries(Object.entries(words).map(([word, next]) => [next, word]))
  const single = Object.fromEntries(Object.entries(words).filter(([word, next]) => formerWords[next] === word))
  const projectIds = [...new Set(listWorldEpisodes(store, worldId).map(({ projectId }) => projectId))]
  const changed = projectIds.filter((projectId) => {
    const canvas = findCanvas(store, projectId)
    const renamed = canvas && renameWithWordsOnCanvas(canvas.document, id, name, single)
    if (!canvas || !renamed || renamed === canvas.document) return false
    saveCanvas(store, canvas, settleAgentEdit(canvas.document, renamed))
    return true
  })
  return changed.length > 0 ? formerWords : undefined
}

/** All names by which the storyboards of a World's films know its assets, or knew them. */
export function listStoryboardNames(store: LocalStore, worldId: string): { id: string; name: string }[] {
  const projectIds = new Set(listWorldEpisodes(store, worldId).map(({ projectId }) => projectId))
  const scripts = [...projectIds].flatMap((projectId) => [
    ...mapGeneratedScripts(findCanvas(store, projectId)?.document.windows ?? []).values(),
  ])
  return scripts
    .flatMap(getScriptAssetCandidates)
    .flatMap((asset) =>
      listAssetNames(asset).flatMap((name) => (asset.promotedEntityId && name ? { id: asset.promotedEntityId, name } : [])),
    )
}

function listStories(store: LocalStore, worldId: string) {
  const episodes = listWorldEpisodes(store, worldId)
  return [...new Set(episodes.map(({ projectId }) => projectId))].flatMap((projectId) => {
    const { document } = findCanvas(store, projectId) ?? {}
    const told = episodes.filter((episode) => episode.projectId === projectId)
    return document
      ? listStoryNodes(document, told).map(({ id: windowId, data }) => ({ projectId, windowId, text: toText(data.text) }))
      : []
  })
}

/** Those that agents have told, and those that the user has joined to a storyboard. */
function listStoryNodes({ windows, connections }: CanvasDocument, episodes: readonly EpisodeRecord[]) {
  const ids = episodes.map(({ id }) => episodeIds(id))
  const scripts = new Set([...ids.map(({ script }) => script), ...episodes.map(({ sourceScriptWindowId }) => sourceScriptWindowId)])
  const joined = connections.flatMap(({ fromWindowId, toWindowId }) => (scripts.has(toWindowId) ? fromWindowId : []))
  const told = new Set([...ids.map(({ story }) => story), ...joined])
  return windows.flatMap((window) => (told.has(window.id) && asNode(window, 'text-editor')) || [])
}
