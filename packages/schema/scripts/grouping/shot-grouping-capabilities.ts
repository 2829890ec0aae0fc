import { clamp, numberOr, toText } from '../../record-reading'
import { MAX_MERGED_SHOT_DURATION_SECONDS, MIN_GENERATION_SECONDS } from '../shots/shot-merging'

/** The limits of the video model that will make the clips. */
export interface ScriptShotGroupingCapabilities {
  modelName?: string
  maxDurationSeconds: number
  recommendedDurationSeconds: number
  /** The most editorial shots in one clip. A record without it has the default limit, null means no limit. */
  maxSegments?: number | null
}

/** What the cloud account tells about a video model. */
export interface CloudGroupingVideoModel {
  name: string
  available: boolean
  limits: {
    maxDurationSeconds?: number | null
    recommendedMultiShotDurationSeconds?: number | null
    maxMultiShotSegments?: number | null
  }
}

const DEFAULT_SCRIPT_SHOT_GROUPING_CAPABILITIES = {
  maxDurationSeconds: MAX_MERGED_SHOT_DURATION_SECONDS,
  recommendedDurationSeconds: 15,
  maxSegments: 6,
} as const satisfies ScriptShotGroupingCapabilities

export const SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES: ScriptShotGroupingCapabilities = {
  maxDurationSeconds: 15,
  recommendedDurationSeconds: 12,
  maxSegments: 4,
}

const LOCAL_MODEL_CAPABILITIES = new Map<unknown, ScriptShotGroupingCapabilities>([
  ['doubao-seedance-2-5-260628', { modelName: 'Seedance 2.5', maxDurationSeconds: 30, recommendedDurationSeconds: 24, maxSegments: 6 }],
])

export function normalizeGroupingCapabilities(
  capabilities?: Partial<ScriptShotGroupingCapabilities> | null,
): ScriptShotGroupingCapabilities {
  const defaults = DEFAULT_SCRIPT_SHOT_GROUPING_CAPABILITIES
  const maxSegments = capabilities?.maxSegments
  const maxDurationSeconds = clamp(
    Math.round(numberOr(capabilities?.maxDurationSeconds, defaults.maxDurationSeconds)),
    MIN_GENERATION_SECONDS,
    MAX_MERGED_SHOT_DURATION_SECONDS,
  )
  const recommendedSeconds = Math.round(numberOr(capabilities?.recommendedDurationSeconds, defaults.recommendedDurationSeconds))
  const modelName = toText(capabilities?.modelName)
  return {
    ...(modelName && { modelName }),
    maxDurationSeconds,
    recommendedDurationSeconds: clamp(recommendedSeconds, MIN_GENERATION_SECONDS, maxDurationSeconds),
    maxSegments: typeof maxSegments === 'number' && Number.isFinite(maxSegments) ? Math.max(1, Math.round(maxSegments)) : null,
  }
}

/** The limits that a plan has to keep, whoever gives them. */
export function resolveGroupingLimits(capabilities?: Partial<ScriptShotGroupingCapabilities> | null): ScriptShotGroupingCapabilities {
  return normalizeGroupingCapabilities({ ...DEFAULT_SCRIPT_SHOT_GROUPING_CAPABILITIES, ...capabilities })
}

export function resolveLocalScriptShotGroupingCapabilities(videoModelId?: string | null): ScriptShotGroupingCapabilities {
  return LOCAL_MODEL_CAPABILITIES.get(videoModelId) ?? SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES
}

/** The limits of the account's model for the longest clips; nothing when it has none that can be used. */
export function resolveCloudScriptShotGroupingCapabilities(
  videoModels: readonly CloudGroupingVideoModel[],
): ScriptShotGroupingCapabilities | undefined {
  const [model] = videoModels
    .filter((candidate) => candidate.available && (candidate.limits.maxDurationSeconds ?? 0) >= MIN_GENERATION_SECONDS)
    .toSorted(
      ({ limits: first }, { limits: second }) =>
        (second.maxDurationSeconds ?? 0) - (first.maxDurationSeconds ?? 0) ||
        (second.recommendedMultiShotDurationSeconds ?? 0) - (first.recommendedMultiShotDurationSeconds ?? 0),
    )
  if (!model) return undefined
  const { maxDurationSeconds, recommendedMultiShotDurationSeconds, maxMultiShotSegments } = model.limits
  return normalizeGroupingCapabilities({
    modelName: model.name,
    maxDurationSeconds: maxDurationSeconds ?? undefined,
    // Without one the default counts, as far as the model goes.
    recommendedDurationSeconds: recommendedMultiShotDurationSeconds ?? undefined,
    maxSegments: maxMultiShotSegments,
  })
}
