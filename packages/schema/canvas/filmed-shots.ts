import type { GeneratedScript } from '../production/generated-script'
import { type JsonRecord, toRecord, toText } from '../record-reading'
import { getScriptAssetCandidates, listAssetNames } from '../scripts/mention-candidates'
import { keepReferencesOfFilmedShots } from '../scripts/script-asset-mentions'
import type { CanvasWindow } from './canvas-document'
import { hasGeneratedMediaResult } from './media-node'
import { mapGeneratedScripts, readVideoShotId, unlessScriptIsDamaged } from './script-shots'
import { hasSamePrompt, readStoredOrder } from './video-order/video-order'

/**
 * The stored nodes, whose storyboards go on referring to what their clips were made with. Whoever takes a storyboard from a
 * stored canvas and brings its references in step begins with it.
 */
export function keepReferencesOfClips(windows: CanvasWindow[], scriptNodes: readonly CanvasWindow[] = windows): CanvasWindow[] {
  const scripts = mapGeneratedScripts(scriptNodes)
  const filmed = new Map([...scripts.keys()].map((id) => [id, { all: new Set<string>(), toldAsFilmed: new Set<string>() }]))
  for (const { type, data: stored } of windows) {
    if (type !== 'video-generation') continue
    const data = toRecord(stored)
    const scriptId = toText(data.sourceScriptWindowId)
    const [script, shots] = [scripts.get(scriptId), filmed.get(scriptId)]
    const isRunning = data.status === 'queued' || data.status === 'generating'
    if (!script || !shots || !(isRunning || hasGeneratedMediaResult({ type }, data))) continue
    const shotId = readVideoShotId(data, script)
    shots.all.add(shotId)
    if (isRunning || unlessScriptIsDamaged(true, () => isToldAsFilmed(data, script))) shots.toldAsFilmed.add(shotId)
  }
  const next = windows.map((window) => {
    const script = scripts.get(window.id)
    const shots = filmed.get(window.id)
    const kept = script && shots && unlessScriptIsDamaged(script, () => keepReferencesOfFilmedShots(script, shots.all, shots.toldAsFilmed))
    return kept === script ? window : { ...window, data: { ...window.data, script: kept } }
  })
  return next.some((window, index) => window !== windows[index]) ? next : windows
}

/** Whether a clip's prompt still says what the clip was made with, but for other names of the same assets. */
function isToldAsFilmed({ generationSource, generatedOrder, prompt }: JsonRecord, script: GeneratedScript): boolean {
  const madeWith = toText(toRecord(toRecord(generationSource).nodeGenerationSettings).prompt)
  if (madeWith === '' || madeWith === prompt) return true
  const named = getScriptAssetCandidates(script).flatMap((asset) =>
    listAssetNames(asset).map((name) => ({ name, entityId: asset.promotedEntityId })),
  )
  const references = [...(readStoredOrder(generatedOrder)?.references ?? []), ...named]
  return hasSamePrompt({ prompt: madeWith, references }, { prompt: toText(prompt), references })
}
