/*
 * Picks the one notice that matters most and the action that goes with it. A failed request or
 * read comes first, then missing access, a missing model, any other problem with the route, the
 * outcome of the last turn, and at last a conversation that wasn't saved. The order of the returns
 * is this ranking: moving one changes which notice hides the others.
 */
import { useQuery } from '@tanstack/react-query'
import { CircleAlert, CirclePause } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Button, type ButtonProps, classNames } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { MessageKey } from '../../foundation/texts/messages'
import { requestCreditRecharge } from '../../library/account/credit-recharge-request'
import { useOpenProviderSettings } from '../../library/providers/provider-settings-link'
import { readAgentCode } from '../agent-runtime'
import { conversationQuery, useAssistantScope, useConversation } from '../dock/assistant-queries'
import { useAssistantDockState } from '../dock/dock-state'
import { adviceFor, adviceForTurn, readExhaustedLimit } from './failure-advice'
import type { AssistantRequests } from './use-assistant-requests'

/** What stands in the way or went wrong, and the one thing to do about it. */
export function AssistantNotice({ requests, routeProblem }: { requests: AssistantRequests; routeProblem: string | undefined }) {
  const { t } = useI18n()
  const openProviderSettings = useOpenProviderSettings()
  const allowed = useAssistantDockState((state) => state.allowed)
  // Disabled, so this use starts no reading of its own and merely picks up the error of the shared
  // query.
  const { error: readFailure } = useQuery({ ...conversationQuery(useAssistantScope()), enabled: false })
  const turn = useConversation(adviceForTurn)
  const turnId = useConversation((state) => state?.messages.at(-1)?.id)
  const exhausted = useConversation(readExhaustedLimit)
  const isUnsaved = useConversation((state) => state?.persistenceError === true)
  // The last message for which a refresh has reported back, used below to move on from refreshing
  // to retrying.
  const [refreshedTurnId, setRefreshedTurnId] = useState<string>()

  const refresh = (
    <Action loading={requests.refreshing} onClick={() => requests.refresh(() => setRefreshedTurnId(turnId))}>
      {t('assistantRuntime.refresh')}
    </Action>
  )
  const failure = requests.failure ?? readFailure
  if (failure) return <Line text={adviceFor(readAgentCode(failure)).text}>{refresh}</Line>
  if (!allowed) return <Line text="assistantRuntime.errors.accessUnavailable">{refresh}</Line>
  // Shown even while a request runs, unlike the other route problems below.
  if (routeProblem === 'AGENT_MODEL_CONFIGURATION_REQUIRED') {
    return (
      <Line text="assistantRuntime.errors.noModel">
        <Action onClick={() => openProviderSettings('text')}>{t('assistantRuntime.setUpModel')}</Action>
      </Line>
    )
  }
  if (routeProblem && !requests.running) return <Line text={adviceFor(routeProblem).text}>{refresh}</Line>
  // Without advice for the turn, the unsaved state is the last thing to report; if that is false
  // too, nothing is drawn.
  if (!turn) return isUnsaved && <Line text="assistantRuntime.errors.notSaved" />
  const retry = (
    <Action disabled={!requests.canRequest} onClick={requests.retry}>
      {t('assistantRuntime.retry')}
    </Action>
  )
  // A turn that asks for a refresh offers that first. Once the refresh for message m7 has reported
  // back, both ids are m7 and the retry button takes its place. A later message m8 with the same
  // remedy begins with the refresh again.
  const needsRefresh = turn.remedy === 'refresh' && refreshedTurnId !== turnId
  const reached =
    exhausted &&
    interpolateMessage(t('assistantRuntime.production.reached'), {
      limit: t(`assistantRuntime.production.${exhausted.limit}`),
      amount: exhausted.amount,
    })
  // A remedy of topUp shows two buttons, payment and retry, so the request can be repeated after
  // paying. With none there is just the text.
  return (
    <Line text={turn.text} reason={reached}>
      {turn.remedy === 'topUp' && <Action onClick={requestCreditRecharge}>{t('account.credits.recharge.goToPayment')}</Action>}
      {needsRefresh ? refresh : turn.remedy !== 'none' && retry}
    </Line>
  )
}

/**
 * The props come last, so a caller can replace any of these defaults.
 */
const Action = (props: ButtonProps) => <Button type="button" variant="secondary" size="sm" className="flex-none" {...props} />

function Line({ text, reason, children }: { text: MessageKey; reason?: string | undefined; children?: ReactNode }) {
  const { t } = useI18n()
  // A stop isn't treated as a failure: the status role lets a screen reader finish speaking, where
  // alert interrupts it.
  const isCalm = text === 'assistantRuntime.stopped'
  const Icon = isCalm ? CirclePause : CircleAlert
  return (
    <div
      role={isCalm ? 'status' : 'alert'}
      className={classNames(
        'flex min-h-9 items-center gap-2 rounded-md py-1 pr-1 pl-2.5 text-xs',
        isCalm ? 'bg-card3 text-fg-secondary' : 'bg-warn-light text-fg-warn',
      )}
    >
      <Icon size={15} className="flex-none" />
      <p className="flex-1">
        {reason && `${reason} `}
        {t(text)}
      </p>
      {children}
    </div>
  )
}
