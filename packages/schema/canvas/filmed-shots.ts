import { toText } from '../record-reading'
import { keepReferencesOfFilmedShots } from '../scripts/script-asset-mentions'
import type { CanvasWindow } from './canvas-document'
import { hasGeneratedMediaResult } from './media-node'
import { mapGeneratedScripts, readVideoShotId, unlessScriptIsDamaged } from './script-shots'

/**
 * The stored nodes, whose storyboards go on referring to what their clips were made with. Whoever takes a storyboard from a
 * stored canvas and brings its references in step begins with it.
 */
export function keepReferencesOfClips(windows: CanvasWindow[], scriptNodes: readonly CanvasWindow[] = windows): CanvasWindow[] {
  const scripts = mapGeneratedScripts(scriptNodes)
  const filmed = new Map([...scripts.keys()].map((id) => [id, new Set<string>()]))
  for (const { type, data } of windows) {
    const scriptId = type === 'video-generation' ? toText(data.sourceScriptWindowId) : ''
    const isMade = hasGeneratedMediaResult({ type }, data) || data.status === 'queued' || data.status === 'generating'
    if (isMade) filmed.get(scriptId)?.add(readVideoShotId(data, scripts.get(scriptId)))
  }
  const next = windows.map((window) => {
    const script = scripts.get(window.id)
    const kept = script && unlessScriptIsDamaged(script, () => keepReferencesOfFilmedShots(script, filmed.get(window.id) ?? new Set()))
    return kept === script ? window : { ...window, data: { ...window.data, script: kept } }
  })
  return next.some((window, index) => window !== windows[index]) ? next : windows
}
