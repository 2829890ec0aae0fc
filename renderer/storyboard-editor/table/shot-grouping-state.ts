import type { ScriptData } from '#schema/canvas/node-data'
import type { ScriptShotGroupingCapabilities } from '#schema/scripts/grouping/shot-grouping-capabilities'
import { MAX_MERGED_SHOT_DURATION_SECONDS } from '#schema/scripts/shots/shot-merging'
import type { DialogText } from '../use-dialog-text'

export interface ShotGroupingState {
  status: ScriptData['shotGroupingStatus']
  error: string | undefined
  /** What the video model can make of one unit. */
  capabilities: ScriptShotGroupingCapabilities | undefined
}

/** A script that was never to be grouped has no status. */
export function isGroupingUnfinished({ status }: ShotGroupingState): boolean {
  return status !== undefined && status !== 'succeeded'
}

/** The values of the placeholders in texts about the video model's limits. */
export function describeLimits({ capabilities }: ShotGroupingState, text: DialogText) {
  return {
    model: capabilities?.modelName ?? text('prompts.groupingTargetModel'),
    max: capabilities?.maxDurationSeconds ?? MAX_MERGED_SHOT_DURATION_SECONDS,
    segments: capabilities?.maxSegments ?? '∞',
  }
}
