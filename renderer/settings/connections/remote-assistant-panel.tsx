/*
 * Shows whether remote assistants can reach a workspace and lets the user enable, reconnect or
 * disable that access. The panel polls an overview every five seconds and renders the form below
 * its heading only once the feature is configured. Enabling, reconnecting and disabling each
 * resolve to a new overview, which is written into the cache entry that the poll fills, so badge,
 * fields and buttons change together. Fields hold local drafts while nothing is bound and mirror
 * the overview afterwards.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { MAX_REMOTE_SUBMISSIONS, type RemoteAssistantInput, type RemoteAssistantOverview } from '#bridge/assistant-connections'
import type { TovanApi } from '#bridge/contract'
import { Badge, Button, Field, NumberInput, Skeleton, ToggleSwitch } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { toIntlLocale } from '../../foundation/texts/locale'
import { FeedbackLine, Notice } from '../feedback-line'
import { SelectField } from '../select-field'
import { CardHeading, SettingsCard } from '../settings-card'
import { ReadFailure } from './read-failure'

/**
 * The polling query and the form's mutation both use this key. If they differed, an action's
 * answer would not reach the panel, which would show the old state until the next poll.
 */
const remoteAssistantQueryKey = ['settings', 'remote-assistant'] as const
const ROUTES = ['local_byok', 'cloud'] as const

/** Lets assistants that run in the cloud use one workspace of this computer. */
export function RemoteAssistantPanel({ settings }: Pick<TovanApi, 'settings'>) {
  const { t } = useI18n()
  const {
    data: overview,
    isError,
    refetch,
  } = useQuery({
    queryKey: remoteAssistantQueryKey,
    queryFn: () => settings.getRemoteAssistant(),
    refetchInterval: 5000,
    retry: 1,
  })
  // React Query keeps the last data when a later poll fails, so the failure view appears only if
  // no read has succeeded yet and the single retry failed too. After that, a failed poll leaves
  // the panel and the user's drafts in place.
  if (!overview) return isError ? <ReadFailure text={t('remoteMcp.error')} onRetry={() => void refetch()} /> : <Skeleton className="h-24" />
  const { status, configured } = overview
  const badge = (
    <Badge role="status" tone={status === 'online' ? 'brand' : 'neutral'} className="ml-auto">
      {t(`remoteMcp.status.${status}`)}
    </Badge>
  )
  return (
    <SettingsCard>
      <CardHeading
        title={t('remoteMcp.title')}
        description={t(configured ? 'remoteMcp.description' : 'remoteMcp.notSetUp')}
        badge={badge}
      />
      {configured && <Binding settings={settings} overview={overview} />}
    </SettingsCard>
  )
}

/**
 * Drafts live in this component's state, so they are lost if the overview stops being configured
 * and the form unmounts.
 */
function Binding({ settings, overview }: Pick<TovanApi, 'settings'> & { overview: RemoteAssistantOverview }) {
  const { t, locale } = useI18n()
  const queryClient = useQueryClient()
  // Holds only the fields the user has changed. The others stay undefined and keep following their
  // defaults, such as the personal workspace when it appears in a later poll.
  const [chosen, setChosen] = useState<Partial<RemoteAssistantInput>>({})
  // Kept as text so that the field can be cleared while typing. A cleared field is turned into NaN
  // below, because a plain number conversion would give 0, which is a valid limit.
  const [limitText, setLimitText] = useState('20')
  const [feedback, setFeedback] = useState<'copied' | 'error'>()
  // The variable passed to the mutation is the call itself. The three actions therefore share one
  // pending flag, which locks the form and blocks the other actions while one runs.
  const action = useMutation({
    mutationFn: (run: () => Promise<RemoteAssistantOverview>) => run(),
    onMutate: () => setFeedback(undefined),
    onSuccess: (answer) => queryClient.setQueryData(remoteAssistantQueryKey, answer),
    onError() {
      // A failed call may still have changed something on the other side, so the overview is read
      // again instead of trusting the cached one.
      setFeedback('error')
      void queryClient.invalidateQueries({ queryKey: remoteAssistantQueryKey })
    },
  })
  const { status, authenticated, workspaces, mcpUrl, error } = overview
  // A workspace in the overview is the sign of a binding, whatever the status says; an expired
  // binding still counts as bound.
  const isBound = overview.workspaceId !== undefined
  // What is bound wins over what the form holds.
  const input: RemoteAssistantInput = {
    workspaceId: overview.workspaceId ?? chosen.workspaceId ?? workspaces.find(({ kind }) => kind === 'personal')?.id ?? '',
    generationMode: overview.generationMode ?? chosen.generationMode ?? 'local_byok',
    maxGenerationSubmissions: overview.maxGenerationSubmissions ?? (limitText === '' ? NaN : Number(limitText)),
    shareOutputs: overview.shareOutputs ?? chosen.shareOutputs ?? false,
  }
  const limit = input.maxGenerationSubmissions
  // Zero is allowed. Typing 2.5 fails the integer test, -1 fails the lower bound, and NaN from a
  // cleared field fails the integer test, so none of them can be submitted.
  const isLimitValid = Number.isInteger(limit) && limit >= 0 && limit <= MAX_REMOTE_SUBMISSIONS
  // The workspace is empty when nothing is bound or chosen and no personal workspace is listed.
  // For an expired binding the enable button sends the bound values again, since they win over the
  // drafts in the input.
  const canEnable = authenticated && input.workspaceId !== '' && isLimitValid
  const isLocked = isBound || action.isPending || !authenticated
  // Both outcomes are handled here, so callers can drop the promise. Copying bypasses the mutation
  // and neither locks the form nor touches the cached overview.
  const copy = (url: string) =>
    navigator.clipboard.writeText(url).then(
      () => setFeedback('copied'),
      () => setFeedback('error'),
    )

  return (
    <>
      {!authenticated && <Notice>{t('remoteMcp.login')}</Notice>}
      <div className="grid gap-4 md:grid-cols-2">
        <SelectField
          label={t('remoteMcp.workspace')}
          value={input.workspaceId}
          options={workspaces.map(({ id, name, kind }) => ({
            value: id,
            label: kind === 'personal' ? t('worlds.sync.personalMarker') : name,
          }))}
          disabled={isLocked}
          onChange={(workspaceId) => setChosen({ ...chosen, workspaceId })}
        />
        <SelectField
          label={t('remoteMcp.mode')}
          value={input.generationMode}
          options={ROUTES.map((value) => ({ value, label: t(`remoteMcp.${value}`) }))}
          disabled={isLocked}
          onChange={(generationMode) => setChosen({ ...chosen, generationMode })}
        />
      </div>
      <Field label={t('remoteMcp.limit')} error={!isLimitValid && `0 – ${MAX_REMOTE_SUBMISSIONS.toLocaleString(toIntlLocale(locale))}`}>
        <NumberInput
          containerClassName="w-32"
          min={0}
          max={MAX_REMOTE_SUBMISSIONS}
          value={isBound ? limit : limitText}
          disabled={isLocked}
          onType={setLimitText}
          onStep={(next) => setLimitText(String(next))}
        />
      </Field>
      <label className="flex items-center gap-2">
        <ToggleSwitch
          label={t('remoteMcp.sharing')}
          checked={input.shareOutputs}
          disabled={isLocked}
          onCheckedChange={(shareOutputs) => setChosen({ ...chosen, shareOutputs })}
        />
        {t('remoteMcp.sharing')}
      </label>
      <div className="grid gap-1 text-xs text-fg-muted">
        {input.shareOutputs && <p>{t('remoteMcp.sharingNotice')}</p>}
        <p>{t('remoteMcp.privacy')}</p>
        {isBound && <p>{t('remoteMcp.saveHint')}</p>}
      </div>
      <div className="flex flex-wrap gap-2">
        {(!isBound || status === 'expired') && (
          <Button
            variant="secondary"
            loading={action.isPending}
            disabled={!canEnable}
            onClick={() => action.mutate(() => settings.enableRemoteAssistant(input))}
          >
            {t('remoteMcp.enable')}
          </Button>
        )}
        {status === 'offline' && (
          <Button variant="secondary" disabled={action.isPending} onClick={() => action.mutate(() => settings.reconnectRemoteAssistant())}>
            {t('remoteMcp.reconnect')}
          </Button>
        )}
        {isBound && (
          <Button variant="secondary" disabled={action.isPending} onClick={() => action.mutate(() => settings.disableRemoteAssistant())}>
            {t('remoteMcp.disable')}
          </Button>
        )}
        {mcpUrl && (
          <Button variant="secondary" onClick={() => void copy(mcpUrl)}>
            {t('remoteMcp.copy')}
          </Button>
        )}
      </div>
      {mcpUrl && <code className="font-mono text-xs wrap-anywhere select-text">{mcpUrl}</code>}
      {error && <FeedbackLine failed text={t(`remoteMcp.errors.${error}`)} />}
      {feedback && <FeedbackLine failed={feedback === 'error'} text={t(`remoteMcp.${feedback}`)} />}
    </>
  )
}
