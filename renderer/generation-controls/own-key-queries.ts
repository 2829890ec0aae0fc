import { skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import {
  type ByokCapability,
  LOCAL_BYOK_PROVIDER_IDS,
  type LocalByokProviderId,
  MEDIA_PROVIDER_IDS,
  type MediaCapability,
} from '#schema/generation/own-key-providers'
import type { MediaModelInfo, ProviderSummary } from '#schema/generation/provider-settings'
import { isOneOf } from '#schema/record-reading'
import type { QuerySwitch } from './generation-queries'

/** Whoever saves a provider or a route invalidates everything under this key. */
export const byokQueryKey = ['byok'] as const
const providerSummariesQueryKey = [...byokQueryKey, 'provider-summaries'] as const

export type ProviderSummaries = Partial<Record<LocalByokProviderId, ProviderSummary>>

export interface OwnKeyModelChoice {
  capability: ByokCapability
  provider: LocalByokProviderId
  modelId: string
}

const NO_MODELS: MediaModelInfo[] = []

/** Which of the user's providers serves text, images and videos. */
export function useByokRoutingQuery({ enabled = true }: QuerySwitch = {}) {
  return useQuery({ queryKey: [...byokQueryKey, 'routing'], queryFn: () => window.tovan?.byok.getRouting() ?? null, enabled })
}

/** A provider that can't be read is left out. */
export function useProviderSummariesQuery({ enabled = true }: QuerySwitch = {}) {
  return useQuery({
    queryKey: providerSummariesQueryKey,
    async queryFn(): Promise<ProviderSummaries> {
      const answers = await Promise.allSettled(LOCAL_BYOK_PROVIDER_IDS.map(async (provider) => byokService().getProvider(provider)))
      return Object.fromEntries(answers.flatMap((answer) => (answer.status === 'fulfilled' ? [[answer.value.provider, answer.value]] : [])))
    },
    enabled,
  })
}

/** The route changes only when the provider has taken the model, or has had it before. */
export function useChooseOwnKeyModelMutation() {
  const client = useQueryClient()
  return useMutation({
    async mutationFn({ capability, provider, modelId }: OwnKeyModelChoice) {
      const model = `${capability}Model` as const
      const summaries = client.getQueryData<ProviderSummaries>(providerSummariesQueryKey)
      if (summaries?.[provider]?.[model] !== modelId) await byokService().updateProviderModels({ provider, [model]: modelId })
      await byokService().setRoute(capability, provider)
    },
    onSettled: () => client.invalidateQueries({ queryKey: byokQueryKey }),
  })
}

/** The catalogue of the provider that serves a capability. It is `dynamic` when the provider has one. */
export function useMediaModels(capability: MediaCapability, enabled: boolean, selectedProvider?: string) {
  const byok = window.tovan?.byok
  const routing = useByokRoutingQuery({ enabled })
  const routed = selectedProvider ?? routing.data?.[capability]
  const provider = enabled && isOneOf(MEDIA_PROVIDER_IDS, routed) ? routed : undefined
  const { data: summary, isLoading: isAskingProvider } = useQuery({
    queryKey: [...byokQueryKey, 'media-summary', capability, provider],
    queryFn: byok && provider ? () => byok.getProvider(provider, capability) : skipToken,
    staleTime: 30_000,
  })
  const dynamic = summary?.configured === true && isOneOf(['openrouter', 'aipai'], summary.mediaProtocol)
  const catalogue = useQuery({
    queryKey: [...byokQueryKey, 'media-models', capability, provider, summary?.updatedAt],
    queryFn: byok && provider && dynamic ? () => byok.listMediaModels({ capability, provider }) : skipToken,
    staleTime: 5 * 60_000,
    retry: 1,
  })
  return {
    summary,
    dynamic,
    models: catalogue.data ?? NO_MODELS,
    /** Also while it isn't known yet whether there is a catalogue. */
    loading: isAskingProvider || (dynamic && catalogue.isPending),
    error: catalogue.isError,
    refetch: catalogue.refetch,
  }
}

function byokService() {
  const byok = window.tovan?.byok
  if (!byok) throw new Error('Desktop BYOK API is unavailable.')
  return byok
}
