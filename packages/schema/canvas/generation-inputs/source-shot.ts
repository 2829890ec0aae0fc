import { type GeneratedScript, type GeneratedScriptShot, isGeneratedScript } from '../../production/generated-script'
import { type JsonRecord, toText } from '../../record-reading'
import type { CanvasDocument } from '../canvas-document'
import { indexWindows } from '../canvas-index'
import { findScriptShot } from '../script-shots'

/** The shot that a video was made for, while its script and the shot still exist. */
export function findVideoSourceShot(
  data: JsonRecord,
  document: Pick<CanvasDocument, 'windows'>,
): { script: GeneratedScript; shot: GeneratedScriptShot } | undefined {
  const node = indexWindows(document.windows).get(toText(data.sourceScriptWindowId))
  const script = node?.type === 'script' ? node.data.script : undefined
  if (!isGeneratedScript(script)) return undefined
  // Where its shot was deleted, the next one has its number now.
  const shot = findScriptShot(script, data.sourceScriptShotId, data.sourceScriptShotMissing ? undefined : data.sourceScriptShotIndex)
  return shot && { script, shot }
}
