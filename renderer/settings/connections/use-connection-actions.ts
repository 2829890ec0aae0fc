/*
 * Gathers the actions for connecting assistants to this app and the single feedback message that
 * tells how the latest one ended. Creating, installing and revoking run as mutations that refresh
 * the connections query when they settle, while copying text and opening documentation are plain
 * calls. Every message carries the place it belongs to, so the view can show it beside the button
 * that was pressed.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { AssistantHost } from '#bridge/assistant-connections'
import type { TovanApi } from '#bridge/contract'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { MessageKey } from '../../foundation/texts/messages'
import type { Feedback } from '../feedback-line'

export type ConnectionActions = ReturnType<typeof useConnectionActions>

/** The buttons that an action can have been started with. Its outcome is told beside them: elsewhere it could lie out of view. */
export type ActionPlace = 'connect' | 'address' | 'list' | 'install' | 'manual'

/**
 * Mutations invalidate this key after success and failure alike, so a list has to be read under it
 * to stay current.
 */
export const assistantConnectionsQueryKey = ['settings', 'assistant-connections'] as const

/** Fills the {time} of a text. */
export function useTimeText() {
  const { t, locale } = useI18n()
  const format = new Intl.DateTimeFormat(locale, { dateStyle: 'short', timeStyle: 'short' })
  // The formatted time is spread in last, so an entry named time among the values would be
  // overwritten.
  return (key: MessageKey, time: number, values?: Record<string, string>) =>
    interpolateMessage(t(key), { ...values, time: format.format(time) })
}

export function useConnectionActions({ settings, system }: TovanApi) {
  const { t } = useI18n()
  const timeText = useTimeText()
  const queryClient = useQueryClient()
  const [feedback, setFeedback] = useState<Feedback & { at: ActionPlace }>()
  const tell = (at: ActionPlace, key: MessageKey, failed = false) => setFeedback({ at, text: t(key), failed })
  // Takes the place first and returns the handler, ready to be passed as a rejection callback.
  const tellFailure = (at: ActionPlace) => () => tell(at, 'common.errors.requestFailed', true)
  const onMutate = () => setFeedback(undefined)
  // The promise is returned on purpose: React Query waits for it, so a mutation stays pending
  // until active queries under the key have been fetched again.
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
      // Access exists before the clipboard is tried. If writing fails, nobody holds the token, so
      // the new client is revoked before the error is raised; otherwise an unusable entry would
      // remain in the list.
      try {
        await navigator.clipboard.writeText(interpolateMessage(t('settings.assistants.handoff'), { url, lifetime, config }))
      } catch {
        await settings.revokeAssistant(clientId)
        throw new Error('Unable to copy connection instructions.')
      }
    },
    onSuccess: () => tell('connect', 'settings.assistants.copiedAccess'),
    onError: tellFailure('connect'),
    ...{ onMutate, onSettled },
  })
  const install = useMutation({
    mutationFn: (host: AssistantHost) => settings.installAssistant(host),
    // A resolved call is not yet a success: any status other than installed is shown as a failure,
    // with the text for that status.
    onSuccess: ({ status }) => tell('install', `settings.assistants.result.${status}`, status !== 'installed'),
    onError: () => tell('install', 'settings.assistants.result.install_failed', true),
    ...{ onMutate, onSettled },
  })
  const revoke = useMutation({
    mutationFn: (clientId: string) => settings.revokeAssistant(clientId),
    onSuccess: () => tell('list', 'settings.assistants.revoked'),
    onError: tellFailure('list'),
    onSettled,
  })
  return {
    feedback,
    copyConnection,
    install,
    revoke,
    // No mutation, which would keep the static token as its argument.
    copy: (text: string, at: ActionPlace) =>
      void navigator.clipboard.writeText(text).then(() => tell(at, 'settings.assistants.copied'), tellFailure(at)),
    openDocs: (url: string) => void system.openExternalUrl(url).catch(tellFailure('install')),
  }
}
