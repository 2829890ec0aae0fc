import { isEqual } from '../is-equal'
import type { GeneratedScript } from '../production/generated-script'
import { getScriptAssetCandidates } from '../scripts/mentions/mention-candidates'
import { mapNamesInShots, renameScriptAssetsInShots } from '../scripts/shots/renamed-asset'
import type { CanvasWindow } from './canvas-document'
import type { CanvasGraph } from './generation-inputs/index'
import { asNode } from './node-data'
import { mapGeneratedScripts, unlessScriptIsDamaged } from './script-shots'
import { renameInOtherTakes } from './take-names'
import { readOrderSources } from './video-order/planned-order'
import { findShotBeside, readShotBeside } from './video-order/told-shot'
import { readStoredOrder } from './video-order/video-order'

/**
 * The canvas in which assets of a storyboard, by their ids, are called otherwise. `otherNames` are new ones for what its shots call them beside
 * that. No clip is out of date for a name.
 */
export function renameInStoryboard<Canvas extends CanvasGraph>(
  document: Canvas,
  scriptId: string,
  names: ReadonlyMap<string, string>,
  otherNames: ReadonlyMap<string, string> = new Map(),
): Canvas {
  const script = mapGeneratedScripts(document.windows).get(scriptId)
  const assets = script ? getScriptAssetCandidates(script) : []
  const newNames = new Map([...names].filter(([id, name]) => assets.some((asset) => asset.id === id && asset.name !== name)))
  if (!script || newNames.size + otherNames.size === 0) return document
  const clips = document.windows.flatMap((window) => asNode(window, 'video-generation')?.data ?? [])
  const otherTakes = clips.flatMap(({ sourceScriptWindowId, shotsOfTakes }) => (sourceScriptWindowId === scriptId ? shotsOfTakes : []))
  const data = { script: renameScriptAssetsInShots(script, newNames, { others: otherTakes, otherNames }) }
  const windows = document.windows.map((window) => (window.id === scriptId ? { ...window, data: { ...window.data, ...data } } : window))
  const renamed = { ...document, windows }
  const namesInShots = new Map([...otherNames, ...mapNamesInShots(script, newNames)])
  const rename = (window: CanvasWindow) => {
    const data = asNode(window, 'video-generation')?.data
    if (data?.sourceScriptWindowId !== scriptId) return window
    return followNewWords({ ...window, data: renameInOtherTakes(data, script, namesInShots) }, scriptId, document, renamed)
  }
  return { ...renamed, windows: windows.map(rename) }
}

/** What a clip was ordered with of its shot's words is compared with what they are now. */
function followNewWords(window: CanvasWindow, scriptId: string, before: CanvasGraph, after: CanvasGraph): CanvasWindow {
  const data = asNode(window, 'video-generation')?.data
  if (data?.sourceScriptWindowId !== scriptId) return window
  const [was, is] = [before, after].map((document) => readOrderSources(data, document))
  const orders = (['generatedOrder', 'generationOrder', 'orderWhenChosen'] as const).flatMap((field) => {
    const order = readStoredOrder(data[field])
    const fitting = Object.entries({ ...is }).filter(([part]) => isEqual(Object(order)[part], Object(was)[part]))
    return order ? [[field, { ...order, ...Object.fromEntries(fitting) }]] : []
  })
  if (orders.length === 0) return window
  const [shotBefore, shotBeside] = [before, after].map((document) => findShotBeside(data, document))
  const isBesideSame = shotBefore !== undefined && isEqual(readShotBeside(data), shotBefore)
  const source = isBesideSame && { generationSource: { ...data.generationSource, shotBeside } }
  return { ...window, data: { ...data, ...Object.fromEntries(orders), ...source } }
}

/**
 * Three versions of a canvas that are to be merged, with the names that the assets of its storyboards will have. A new name is in texts all over
 * the film: each would count as rewritten, and be lost or undo what the other side has really written there.
 */
export function agreeOnNames<Canvas extends CanvasGraph>(base: Canvas, local: Canvas, remote: Canvas): [Canvas, Canvas, Canvas] {
  const scripts = [base, local, remote].map(({ windows }) => mapGeneratedScripts(windows))
  let versions: [Canvas, Canvas, Canvas] = [base, local, remote]
  for (const [id, script] of scripts[0]!) {
    const sides = scripts.slice(1).map((known) => known.get(id) ?? script)
    versions = unlessScriptIsDamaged(versions, () => {
      const names = listNewNames(script, sides)
      return names.size === 0 ? versions : (versions.map((version) => renameInStoryboard(version, id, names)) as typeof versions)
    })
  }
  return versions
}

/** Of two new names the last side's counts, as in every merge. */
function listNewNames(script: GeneratedScript, sides: readonly GeneratedScript[]): Map<string, string> {
  const changed = sides.filter((side) => side !== script)
  if (changed.length === 0) return new Map()
  const known = new Map(getScriptAssetCandidates(script).map(({ id, name }) => [id, name]))
  const isNew = ({ id, name }: { id: string; name: string }) => known.has(id) && known.get(id) !== name
  return new Map(changed.flatMap((side) => getScriptAssetCandidates(side).filter(isNew)).map(({ id, name }) => [id, name]))
}
