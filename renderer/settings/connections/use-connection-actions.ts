import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { AssistantHost } from '#bridge/assistant-connections'
import type { TovanApi } from '#bridge/contract'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { MessageKey } from '../../foundation/texts/messages'
import type { Feedback } from '../feedback-line'

export type ConnectionActions = ReturnType<typeof useConnectionActions>

export const assistantConnectionsQueryKey = ['settings', 'assistant-connections'] as const

/** Fills the {time} of a text. */
export function useTimeText() {
  const { t, locale } = useI18n()
  const format = new Intl.DateTimeFormat(locale, { dateStyle: 'short', timeStyle: 'short' })
  return (key: MessageKey, time: number, values?: Record<string, string>) =>
    interpolateMessage(t(key), { ...values, time: format.format(time) })
}

export function useConnectionActions({ settings, system }: TovanApi) {
  const { t } = useI18n()
  const timeText = useTimeText()
  const queryClient = useQueryClient()
  const [feedback, setFeedback] = useState<Feedback>()
  const tell = (key: MessageKey, failed = false) => setFeedback({ text: t(key), failed })
  const onError = () => tell('common.errors.requestFailed', true)
  const onMutate = () => setFeedback(undefined)
  const onSettled = () => queryClient.invalidateQueries({ queryKey: assistantConnectionsQueryKey })

  const copyConnection = useMutation({
    // It answers nothing: the token goes to the clipboard and stays nowhere in the page.
    async mutationFn() {
      const { clientId, token, url, expiresAt, persistent } = await settings.createAssistantAccess()
      const lifetime = persistent ? timeText('settings.assistants.accessExpires', expiresAt) : t('settings.assistants.sessionOnly')
      const config = JSON.stringify(
        { mcpServers: { 'tovan-studio': { type: 'http', url, headers: { Authorization: `Bearer ${token}` } } } },
        null,
        2,
      )
      try {
        await navigator.clipboard.writeText(interpolateMessage(t('settings.assistants.handoff'), { url, lifetime, config }))
      } catch {
        await settings.revokeAssistant(clientId)
        throw new Error('Unable to copy connection instructions.')
      }
    },
    onSuccess: () => tell('settings.assistants.copiedAccess'),
    ...{ onMutate, onError, onSettled },
  })
  const install = useMutation({
    mutationFn: (host: AssistantHost) => settings.installAssistant(host),
    onSuccess: ({ status }) => tell(`settings.assistants.result.${status}`, status !== 'installed'),
    onError: () => tell('settings.assistants.result.install_failed', true),
    ...{ onMutate, onSettled },
  })
  const revoke = useMutation({
    mutationFn: (clientId: string) => settings.revokeAssistant(clientId),
    onSuccess: () => tell('settings.assistants.revoked'),
    ...{ onError, onSettled },
  })
  return {
    feedback,
    copyConnection,
    install,
    revoke,
    // No mutation, which would keep the static token as its argument.
    copy: (text: string) => void navigator.clipboard.writeText(text).then(() => tell('settings.assistants.copied'), onError),
    openDocs: (url: string) => void system.openExternalUrl(url).catch(onError),
  }
}
