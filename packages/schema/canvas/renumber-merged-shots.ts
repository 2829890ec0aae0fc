import { isGeneratedScript } from '../production/generated-script'
import { reconcileGeneratedScriptShotLinks } from '../production/shots/shot-links'
import type { JsonRecord } from '../record-reading'
import { renumberShots } from '../scripts/shots/shot-merging'
import { unlessScriptIsDamaged } from './script-shots'

/** A node's data after a merge: each side has numbered the shots of its storyboard for itself. */
export function renumberMergedShots(data: JsonRecord): JsonRecord {
  return unlessScriptIsDamaged(data, () => {
    const { script } = data
    if (!isGeneratedScript(script) || script.shots.every(({ index }, position) => index === position + 1)) return data
    return { ...data, script: reconcileGeneratedScriptShotLinks({ ...script, shots: renumberShots(script.shots) }) }
  })
}
