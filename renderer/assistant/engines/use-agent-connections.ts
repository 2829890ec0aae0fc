/*
 * Holds the draft of one connection together with the requests that save, test, remove or locate
 * it. All changes to the draft pass through edit, which also resets the requests, so their results
 * match what is on screen.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { AgentConfiguration, AgentId } from '#schema/records/assistant-engines'
import { agentRuntime } from '../agent-runtime'
import type { ConnectionDraft } from './connection-draft'

const CONFIGURATIONS_KEY = ['assistant-configurations']

/** The saved connections to local agents, the one being edited, and the requests about it. */
export function useAgentConnections() {
  const cache = useQueryClient()
  const [draft, setDraft] = useState<ConnectionDraft>()
  const saved = useQuery({ queryKey: CONFIGURATIONS_KEY, queryFn: () => agentRuntime().configurations() })
  // Both lists are reread because the engines depend on the configurations. Returning the promise
  // from onSuccess keeps the mutation pending until the rereading is done, so the form stays busy
  // until then.
  const reread = () => Promise.all([CONFIGURATIONS_KEY, ['assistant-engines']].map((queryKey) => cache.invalidateQueries({ queryKey })))

  const save = useMutation({ mutationFn: (input: AgentConfiguration) => agentRuntime().saveConfiguration(input), onSuccess: reread })
  const probe = useMutation({ mutationFn: (input: AgentConfiguration) => agentRuntime().probe(input) })
  const remove = useMutation({
    mutationFn: (id: AgentId) => agentRuntime().removeConfiguration(id),
    // The draft is closed only after the rereading.
    onSuccess: () => reread().then(() => edit(undefined)),
  })
  const browse = useMutation({
    mutationFn: () => agentRuntime().chooseExecutable(),
    onSuccess(command) {
      if (command && draft) edit({ ...draft, command })
    },
  })
  const requests = [save, remove, browse, probe]

  /** What was found out about the draft no longer holds for it. */
  function edit(next: ConnectionDraft | undefined): void {
    setDraft(next)
    for (const request of requests) request.reset()
  }

  const failure: unknown =
    [saved, ...requests].find(({ error }) => error)?.error ?? (probe.data?.ok === false ? probe.data.error : undefined)
  return { saved, draft, edit, save, probe, remove, browse, failure, isBusy: requests.some(({ isPending }) => isPending) }
}
