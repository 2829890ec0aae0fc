import { queryOptions, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { CloudCapability, GenerationSettings } from '#schema/records/generation-settings'

/** Under "settings", so that a change made anywhere else is read again. */
export const generationSettingsQueryKey = ['settings', 'generation'] as const
export const cloudGenerationAccountQueryKey = ['capabilities', 'cloud-generation-account'] as const

const ACCOUNT_FRESH_MS = 30_000

export interface QuerySwitch {
  enabled?: boolean
}

/** Balance, models and prices. */
export const cloudGenerationAccountQuery = queryOptions({
  queryKey: cloudGenerationAccountQueryKey,
  queryFn() {
    const capabilities = window.tovan?.capabilities
    if (!capabilities) throw new Error('Cloud generation account capability is unavailable.')
    return capabilities.getCloudGenerationAccount()
  },
  staleTime: ACCOUNT_FRESH_MS,
})

/** The user may come back from paying in another window at any time. */
export function useCloudGenerationAccountQuery({ enabled = true }: QuerySwitch = {}) {
  return useQuery({ ...cloudGenerationAccountQuery, enabled, refetchInterval: ACCOUNT_FRESH_MS, refetchOnWindowFocus: 'always' })
}

export function useGenerationSettingsQuery({ enabled = true }: QuerySwitch = {}) {
  return useQuery({ queryKey: generationSettingsQueryKey, queryFn: () => settingsService().getGeneration(), enabled, staleTime: Infinity })
}

export function useSetCloudGenerationDefaultMutation() {
  return useSettingsMutation((enabled: boolean) => settingsService().setCloudGenerationDefault(enabled))
}

export function useSetCloudGenerationModelDefaultMutation() {
  return useSettingsMutation(({ capability, modelId }: { capability: CloudCapability; modelId: string }) =>
    settingsService().setCloudGenerationModelDefault(capability, modelId),
  )
}

function useSettingsMutation<Input>(save: (input: Input) => Promise<GenerationSettings>) {
  const client = useQueryClient()
  return useMutation({ mutationFn: save, onSuccess: (settings) => client.setQueryData(generationSettingsQueryKey, settings) })
}

function settingsService() {
  const settings = window.tovan?.settings
  if (!settings) throw new Error('Desktop generation settings are unavailable.')
  return settings
}
