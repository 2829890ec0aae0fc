/*
 * Finds out how much one clip can hold, from the cloud account's video models or from the user's
 * own provider. A hook serves components and an async function serves code outside React; both try
 * the cloud limits first and then the same query for the own key. The safe local limits stand in
 * when that query has no answer.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { ScriptData } from '#schema/canvas/node-data'
import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import type { GenerationMode } from '#schema/generation/media-requests'
import {
  resolveCloudScriptShotGroupingCapabilities,
  resolveLocalScriptShotGroupingCapabilities,
  SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES,
  type ScriptShotGroupingCapabilities,
} from '#schema/scripts/grouping/shot-grouping-capabilities'
import { resolveScriptGenerationSelection } from '#schema/canvas/generation-selection'
import { byokQueryKey, cloudGenerationAccountQuery, useCloudGenerationAccountQuery } from '../../generation-controls'
import { queryClient } from '../../library/query-cache'
import { useEditorState } from '../../workbench/editor/editor-context'

/**
 * The key starts with byokQueryKey, so invalidating that prefix makes these limits stale too.
 */
const ownKeyLimitsQuery = queryOptions({
  queryKey: [...byokQueryKey, 'shot-grouping-limits'],
  async queryFn() {
    const byok = window.tovan?.byok
    // The provider is read only when video is routed to it; otherwise the model stays undefined
    // and the resolver decides without one.
    const provider = (await byok?.getRouting())?.video === 'volcengine' ? await byok?.getProvider('volcengine', 'video') : undefined
    return resolveLocalScriptShotGroupingCapabilities(provider?.videoModel)
  },
  staleTime: 30_000,
})

/** What one clip can hold, with the video model that the script's mode leads to. */
export function useShotGroupingCapabilities(data: ScriptData | undefined): ScriptShotGroupingCapabilities {
  const mode = useEditorState((state) => resolveScriptGenerationSelection(data, state.generationModeDefault).generationMode)
  const { data: account } = useCloudGenerationAccountQuery({ enabled: mode === 'cloud' })
  // The default covers both the time before the first answer and a query that failed.
  const { data: ownKeyLimits = SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES } = useQuery(ownKeyLimitsQuery)
  return useMemo(() => cloudLimitsOf(mode, account) ?? ownKeyLimits, [mode, account, ownKeyLimits])
}

export async function readShotGroupingCapabilities(mode: GenerationMode): Promise<ScriptShotGroupingCapabilities> {
  const limits = await readCloudGroupingLimits(mode)
  // Uses a cached answer up to 30 seconds old before asking again, and a failure gives the safe
  // limits instead of an error.
  return limits ?? queryClient.fetchQuery(ownKeyLimitsQuery).catch(() => SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES)
}

/** What a restart has cut off goes on before anything else has asked for the account's models. */
export async function readCloudGroupingLimits(mode: GenerationMode): Promise<ScriptShotGroupingCapabilities | undefined> {
  if (mode !== 'cloud') return undefined
  // Cached account data is used as it is, and fetched only when there is none. If that fails, the
  // limits are worked out as for an account without video models.
  return cloudLimitsOf(mode, await queryClient.ensureQueryData(cloudGenerationAccountQuery).catch(() => undefined))
}

/**
 * Undefined means that the mode isn't cloud, which is what sends callers on to the own key's
 * limits.
 */
function cloudLimitsOf(mode: GenerationMode, account: CloudGenerationAccount | undefined) {
  return mode === 'cloud' ? resolveCloudScriptShotGroupingCapabilities(account?.videoModels ?? []) : undefined
}
