import type { JsonRecord } from '#schema/record-reading'
import { SCRIPT_STEPS, type ScriptStep } from '#schema/scripts/production-steps'

export interface ScriptProgress {
  done: Readonly<Record<ScriptStep, boolean>>
  /** What is being worked on now. */
  busy: ScriptStep | null
}

/** From a script node's data, and whether the nodes for its shots' videos exist. */
export type ReadScriptProgress = (data: JsonRecord, videoNodesCreated: boolean) => ScriptProgress

/** The first step that isn't done, and the last one when all are. */
export const getCurrentStep = ({ done }: ScriptProgress): ScriptStep => SCRIPT_STEPS.find((step) => !done[step]) ?? 'video'
