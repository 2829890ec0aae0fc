import { isEqual } from '../is-equal'
import { type GeneratedScript, type GeneratedScriptAsset, getLinkedEntityId } from '../production/generated-script'
import { isSingleCharacter, keyOfName, normalizeMentionText } from '../prompts/mentions/asset-name-search'
import { toText } from '../record-reading'
import type { WorldBundle } from '../records/world'
import { identifySubjects, listNamedAfter, nameInShots } from '../scripts/assets/character-forms'
import { getScriptAssetCandidates, listAssetNames } from '../scripts/mentions/mention-candidates'
import { renameInShot } from '../scripts/shots/renamed-asset'
import { isScriptAssetSourceImageWindow } from './asset-windows'
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { episodeIds } from './episode-ids'
import { asNode } from './node-data'
import { mapGeneratedScripts, unlessScriptIsDamaged } from './script-shots'
import { renameInStoryboard } from './storyboard-names'
import { lookUpWorldAsset } from './world-assets/canonical-data'

export const renameScriptAssetOnCanvas = (document: CanvasDocument, scriptWindowId: string, assetId: string, name: string) =>
  renameScriptAssetsOnCanvas(document, scriptWindowId, new Map([[assetId, name]]))

/** The canvas in which all storyboards call an asset of the World otherwise. */
export const renameWorldAssetOnCanvas = (document: CanvasDocument, entityId: string, name: string) =>
  renameInAllScripts(document, (asset) => (getLinkedEntityId(asset) === entityId ? name : undefined))

/** Whoever is called otherwise in the World, by whomever, is so in the storyboards, too. The very document when nobody is. */
export const followNamesOfWorld = (document: CanvasDocument, world: WorldBundle) =>
  renameInAllScripts(document, ({ kind: entityType, promotedEntityId: entityId, promotedWorldId }) => {
    const worldId = promotedWorldId || world.world.id
    return entityId ? lookUpWorldAsset({ worldId, entityType, entityId }, world)?.entityName : undefined
  })

/**
 * The same where the shots call it something else beside that, too: "the lantern" for what is called Grandpa's lantern. `words` are new ones by
 * those. Only such give way as mean it alone, and only to what nobody and nothing else is called. Agents' films follow their own shots.
 */
export function renameWithWordsOnCanvas(
  document: CanvasDocument,
  entityId: string,
  name: string,
  words: Readonly<Record<string, string>>,
): CanvasDocument {
  const rename = (renamed: CanvasDocument, [scriptWindowId, script]: [string, GeneratedScript]) => {
    const own = getScriptAssetCandidates(script).filter((asset) => getLinkedEntityId(asset) === entityId)
    // With a jar that is called pot, an empty jar is an empty pot already, and whatever means the jar says pot.
    const isTold = ([word, next]: [string, string]) =>
      own.some((asset) => word.replace(nameInShots(asset), name) === next || keyOfName(nameInShots(asset)) === keyOfName(next))
    // Else all that got the new word by an earlier call would count as something else from now on.
    const isSaid = ([word, next]: [string, string]) => script.shots.some((shot) => !isEqual(renameInShot(script, shot, word, next), shot))
    const others = Object.entries(words).filter((word) => !isTold(word) && isSaid(word))
    const otherNames = new Map(others.filter(([word, next]) => areNamesOf(script, own, word, next)))
    const names = new Map(own.map(({ id }) => [id, name]))
    return otherNames.size > 0 ? renameScriptAssetsOnCanvas(renamed, scriptWindowId, names, otherNames) : renamed
  }
  const usersWindows = document.windows.filter(({ id, data }) => id !== episodeIds(toText(data.episodeId)).script)
  return [...mapGeneratedScripts(usersWindows)].reduce(
    (renamed, script) => unlessScriptIsDamaged(renamed, () => rename(renamed, script)),
    document,
  )
}

/** Whether only these assets are called by either word, and by the first one not as their name. */
function areNamesOf(script: GeneratedScript, own: readonly GeneratedScriptAsset[], ...words: [string, string]): boolean {
  const subjectOf = identifySubjects(script)
  const subjects = own.map(({ id }) => subjectOf.get(id))
  const [called, calledNext] = words.map((word) => {
    const isWord = (name: string) => normalizeMentionText(name) === normalizeMentionText(word)
    return getScriptAssetCandidates(script).filter((asset) => listAssetNames(asset).some(isWord))
  })
  const isName = called!.some((asset) => [asset.name, nameInShots(asset)].some((name) => keyOfName(name) === keyOfName(words[0])))
  const isOwn = ({ id }: GeneratedScriptAsset) => subjects.includes(subjectOf.get(id))
  return !words.some(isSingleCharacter) && called!.length > 0 && !isName && [...called!, ...calledNext!].every(isOwn)
}

function renameInAllScripts(document: CanvasDocument, readName: (asset: GeneratedScriptAsset) => string | undefined): CanvasDocument {
  const rename = (renamed: CanvasDocument, [scriptWindowId, script]: [string, GeneratedScript]) => {
    const names = getScriptAssetCandidates(script).flatMap((asset): [string, string][] => {
      const name = readName(asset)
      return name === undefined ? [] : [[asset.id, name]]
    })
    return renameScriptAssetsOnCanvas(renamed, scriptWindowId, new Map(names))
  }
  return [...mapGeneratedScripts(document.windows)].reduce(
    (renamed, script) => unlessScriptIsDamaged(renamed, () => rename(renamed, script)),
    document,
  )
}

/** The canvas in which assets of a script, by their ids, are called otherwise, with all that is named after them. No clip is out of date for a name. */
function renameScriptAssetsOnCanvas(
  document: CanvasDocument,
  scriptWindowId: string,
  names: ReadonlyMap<string, string>,
  otherNames: ReadonlyMap<string, string> = new Map(),
): CanvasDocument {
  const script = mapGeneratedScripts(document.windows).get(scriptWindowId)
  const assets = script ? getScriptAssetCandidates(script) : []
  const renamings = assets.flatMap((asset) => {
    const name = names.get(asset.id)
    if (name === undefined || name === asset.name) return []
    const ofKind = assets.filter(({ kind }) => kind === asset.kind)
    const others = listNamedAfter(ofKind, { former: asset.name, name }, assets).filter((other) => !names.has(other.asset.id))
    return [{ asset, name }, ...others]
  })
  if (renamings.length + otherNames.size === 0) return document
  const windows = renamings.reduce<CanvasWindow[]>(
    (renamed, { asset, name }) => renameSourceImageWindows(renamed, asset, name),
    document.windows,
  )
  const newNames = new Map(renamings.map(({ asset, name }) => [asset.id, name]))
  const renamed = renameInStoryboard({ ...document, windows }, scriptWindowId, newNames, otherNames)
  const updatedAt = new Date().toISOString()
  return { ...renamed, windows: renamed.windows.map((window) => (window.id === scriptWindowId ? { ...window, updatedAt } : window)) }
}

/** The image nodes of older canvases carry their asset's name. World asset nodes follow their entity by themselves. */
function renameSourceImageWindows(windows: readonly CanvasWindow[], asset: GeneratedScriptAsset, name: string): CanvasWindow[] {
  return windows.map((window) => {
    if (!isScriptAssetSourceImageWindow(window, asset)) return window
    const target = asNode(window, 'image-generation')?.data.targetAsset
    return {
      ...window,
      title: name,
      data: { ...window.data, ...(target && { targetAsset: { ...target, name } }) },
      updatedAt: new Date().toISOString(),
    }
  })
}
