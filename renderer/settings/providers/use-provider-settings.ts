import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useState } from 'react'
import type { TovanApi } from '#bridge/contract'
import {
  type ByokCapability,
  defaultProviderRouting,
  type LocalByokProviderId,
  ROUTABLE_PROVIDERS,
} from '#schema/generation/own-key-providers'
import type { ProviderTestResult } from '#schema/generation/provider-settings'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { byokQueryKey, useByokRoutingQuery } from '../../generation-controls'
import type { Feedback } from '../feedback-line'
import { describeProviderFailure } from './provider-failures'
import { buildProviderInput, completeEdit, formProblem, type ProviderEdits, type ProviderForm, providerForm } from './provider-form-values'

export type ProviderAction = 'enable' | 'save' | 'test' | 'clear'
export type ProviderSettings = ReturnType<typeof useProviderSettings>

const DONE = { enable: 'routeSaved', save: 'saved', test: 'testPassed', clear: 'cleared' } as const

/** What is chosen and typed on the screen of the user's own keys. A typed key stays here: it is in no query key and no cache. */
export function useProviderSettings(initialCapability: ByokCapability) {
  const { t } = useI18n()
  const cache = useQueryClient()
  const byok = window.tovan?.byok
  const [capability, setCapability] = useState(initialCapability)
  const [selected, setSelected] = useState<LocalByokProviderId>()
  const [edits, setEdits] = useState<Record<string, ProviderEdits | undefined>>({})
  // Put into words when it is drawn, so that it follows the language.
  const [feedback, setFeedback] = useState<{ describe: (t: Translate) => Feedback }>()

  const routingQuery = useByokRoutingQuery()
  const routing = routingQuery.data ?? defaultProviderRouting
  const summaries = useQuery({
    queryKey: [...byokQueryKey, 'settings-providers', capability],
    // Each by itself: one that can't be read mustn't hide the others.
    queryFn: () =>
      Promise.all(
        ROUTABLE_PROVIDERS[capability].map((id) =>
          byok!.getProvider(id, capability).then(
            (summary) => ({ id, summary, failure: undefined }),
            (failure: unknown) => ({ id, summary: undefined, failure }),
          ),
        ),
      ),
    enabled: byok !== undefined,
  })
  if (!selected && routingQuery.data) setSelected(routing[capability])

  const provider = selected ?? routing[capability]
  const editKey = `${capability}:${provider}`
  const readingOf = (id: LocalByokProviderId) => summaries.data?.find((reading) => reading.id === id)
  const summaryOf = (id: LocalByokProviderId) => readingOf(id)?.summary
  const form = providerForm(provider, capability, summaryOf(provider), edits[editKey])

  const runner = useMutation({
    gcTime: 0,
    mutationFn: (action: ProviderAction) => runAction(byok!, action, form),
    // The action runs until all screens show what it has done.
    async onSettled(test, failure, action) {
      await cache.invalidateQueries({ queryKey: byokQueryKey })
      if (!failure) setEdits((all) => ({ ...all, [editKey]: undefined }))
      setFeedback({ describe: (words) => (failure ? describeProviderFailure(failure, words) : describeOutcome(action, test, words)) })
    },
  })

  // The screen keeps no key, and the next one would say "Saved" of the old key.
  const isUnsaved = form.dirty || Object.entries(edits).some(([key, edit]) => key !== editKey && edit !== undefined)
  const tellUnsaved = useEffectEvent(() => {
    if (isUnsaved) appToast.warning(t('settings.providers.feedback.notSaved'))
  })
  useEffect(() => () => tellUnsaved(), [])

  function select(nextCapability: ByokCapability, nextProvider: LocalByokProviderId = routing[nextCapability]) {
    setCapability(nextCapability)
    setSelected(nextProvider)
    setFeedback(undefined)
  }

  return {
    available: byok !== undefined,
    loading: summaries.isLoading || routingQuery.isLoading,
    loadError: readingOf(provider)?.failure ?? summaries.error ?? routingQuery.error,
    routing,
    form,
    editKey,
    running: runner.isPending ? runner.variables : undefined,
    feedback: feedback?.describe(t),
    statusOf: (id: LocalByokProviderId) =>
      !summaryOf(id)?.configured ? 'notConfigured' : routing[capability] === id ? 'active' : 'configured',
    select,
    edit: (change: ProviderEdits) => {
      setEdits((all) => ({ ...all, [editKey]: { ...all[editKey], ...completeEdit(form, change) } }))
      setFeedback(undefined)
    },
    run: (action: ProviderAction) => {
      const problem = savesFirst(action, form) ? formProblem(form) : undefined
      setFeedback(problem && { describe: (words) => ({ failed: true, text: words(problem) }) })
      if (!problem && byok && !runner.isPending) runner.mutate(action)
    },
  } as const
}

function savesFirst(action: ProviderAction, { dirty, summary }: ProviderForm): boolean {
  return action !== 'clear' && (dirty || !summary?.configured || action === 'save')
}

async function runAction(byok: TovanApi['byok'], action: ProviderAction, form: ProviderForm): Promise<ProviderTestResult | undefined> {
  const { provider, capability } = form
  if (savesFirst(action, form)) await byok.setProvider(buildProviderInput(form))
  if (action === 'clear') await byok.clearProvider(provider, capability)
  if (action === 'enable') await byok.setRoute(capability, provider)
  return action === 'test' ? byok.testProvider(provider, capability) : undefined
}

function describeOutcome(action: ProviderAction, test: ProviderTestResult | undefined, t: Translate): Feedback {
  if (test && !test.ok) return describeProviderFailure(test.message, t, 'settings.providers.feedback.testFailed')
  const credits = test?.credits ?? undefined
  const detail = credits === undefined ? undefined : interpolateMessage(t('settings.providers.feedback.balance'), { credits })
  return { text: t(`settings.providers.feedback.${DONE[action]}`), detail }
}
