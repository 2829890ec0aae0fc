import type { ShotRecord } from '#schema/production/shots/shot'
import {
  resolveCloudScriptShotGroupingCapabilities,
  resolveLocalScriptShotGroupingCapabilities,
} from '#schema/scripts/grouping/shot-grouping-capabilities'
import { readPlannedSeconds } from '../canvas/written-shot'
import type { ProductionServices } from '../production-services'

export const tellTooLong = (seconds: number, mostSeconds: number) =>
  `${seconds}s is over the ${mostSeconds}s limit of the video model: the clip would end too early.`

/** The storyboard's review tells users the same. */
export async function warnOfLongClip(services: ProductionServices, shot: ShotRecord): Promise<string | undefined> {
  const seconds = readPlannedSeconds(services.localStore, shot) ?? 0
  const mostSeconds = await readMostSeconds(services).catch(() => undefined)
  return mostSeconds && seconds > mostSeconds ? tellTooLong(seconds, mostSeconds) : undefined
}

async function readMostSeconds({ capabilityService }: ProductionServices): Promise<number | undefined> {
  const limits = capabilityService.usesCloudGeneration(undefined)
    ? resolveCloudScriptShotGroupingCapabilities((await capabilityService.getCloudGenerationAccount()).videoModels)
    : resolveLocalScriptShotGroupingCapabilities((await capabilityService.getLocalMediaDefaults('video')).model)
  return limits?.maxDurationSeconds
}
