import type { CanvasFeature } from '../../workbench/features/canvas-feature'
import { scriptFromTextBarSlot, scriptStepsBarSlot } from '../../workbench/features/node-bar-slots'
import { ScriptFromTextBar, ScriptStepsBar } from './script-steps-bar'

export const scriptBarFeature: CanvasFeature = {
  fills: [scriptStepsBarSlot.fill(() => ScriptStepsBar), scriptFromTextBarSlot.fill(() => ScriptFromTextBar)],
}
