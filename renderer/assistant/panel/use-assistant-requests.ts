import { useIsMutating, useMutation, useMutationState, useQueryClient } from '@tanstack/react-query'
import type { AssistantConversation, AssistantTurnInput } from '#schema/records/assistant-conversation'
import { ASSISTANT_INPUT_MAX_CHARS } from '#schema/records/assistant-limits'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { agentRuntime } from '../agent-runtime'
import { DEFAULT_PRODUCTION_DRAFT, goalOf, validProductionDraft } from '../budget/production-draft'
import { focusPrompt } from '../composer/focus-prompt'
import {
  conversationQuery,
  enginesQuery,
  mentionsQuery,
  refreshAccess,
  showConversation,
  skillsQuery,
  useAssistantScope,
  useConversation,
} from '../dock/assistant-queries'
import { type AssistantDockState, useAssistantDockState, useDock } from '../dock/dock-state'
import { toAssistantRoute } from '../engines/route-choice'
import { EMPTY_ASSISTANT_INPUT, toInputSelection } from '../inputs/input-draft'
import { captureAssistantSelection } from './assistant-selection'
import type { AssistantSettings } from './use-assistant-settings'

export type AssistantRequests = ReturnType<typeof useAssistantRequests>

type TurnContent = Omit<AssistantTurnInput, 'projectId' | 'engine' | 'editable'>

/** Everything that the panel asks of the runtime about the project's conversation. */
export function useAssistantRequests({ route, engines, skills, isLoading, routeProblem }: AssistantSettings) {
  const editor = useCanvasEditor()
  const dock = useDock()
  const cache = useQueryClient()
  const scope = useAssistantScope()
  const { projectId, scopeKey } = scope
  const { queryKey } = conversationQuery(scope)
  const reread = () => cache.refetchQueries({ queryKey })
  // By its key a send, and why it was refused, is still known after the panel was closed and opened again.
  const sendKey = { mutationKey: ['assistant-send', scopeKey, projectId] }

  const send = useMutation({
    ...sendKey,
    mutationFn: async (prepare: () => Promise<TurnContent>) =>
      agentRuntime().send({ projectId, ...toAssistantRoute(route, engines), skills, ...(await prepare()) }),
    onSuccess: (state) => showConversation(cache, scope, state),
  })
  const stop = useMutation({ mutationFn: () => agentRuntime().stop(projectId), onSuccess: reread })
  const reset = useMutation({
    mutationFn: () => agentRuntime().reset(projectId),
    async onSuccess() {
      dock.setState({ route, skills })
      await showConversation(cache, scope, null)
    },
  })
  const permission = useMutation({
    mutationFn: ({ id, allow }: { id: string; allow: boolean }) => agentRuntime().permission(projectId, id, allow),
    onSettled: reread,
  })
  const refresh = useMutation({
    mutationFn: () => refreshAccess(cache, scopeKey),
    onSuccess() {
      for (const query of [{ queryKey }, enginesQuery(scopeKey), skillsQuery, mentionsQuery(scope)])
        void cache.refetchQueries({ queryKey: query.queryKey })
    },
  })
  const requests = [stop, reset, permission, refresh]
  const refusedSend = { ...sendKey, status: 'error' } as const
  const refusals = useMutationState({ filters: refusedSend, select: ({ state }) => state.error })

  /** The failure of one request is over when the next begins. */
  function begin(request: () => void) {
    const sends = cache.getMutationCache()
    for (const refused of sends.findAll(refusedSend)) sends.remove(refused)
    for (const earlier of requests) if (earlier.isError) earlier.reset()
    focusPrompt()
    request()
  }

  const running = useConversation((state) => state?.status === 'running') === true
  const sending = useIsMutating(sendKey) > 0
  const allowed = useAssistantDockState((state) => state.allowed)
  const canRequest = allowed && !running && !sending && !reset.isPending && !isLoading && !routeProblem
  const hasDraft = useAssistantDockState(isSendable)

  function start(prepare: () => Promise<TurnContent>, onAccepted?: () => void) {
    if (!canRequest || cache.isMutating(sendKey) > 0) return
    // A refusal is shown as `failure`.
    begin(() => void send.mutateAsync(prepare).then(onAccepted, () => {}))
  }

  return {
    running,
    sending,
    canRequest,
    canSend: canRequest && hasDraft,
    stopping: stop.isPending,
    resetting: reset.isPending,
    answering: permission.isPending,
    refreshing: refresh.isPending,
    failure: refusals.at(-1) ?? requests.find(({ error }) => error)?.error,

    submit(this: void) {
      const draft = dock.getState()
      if (!isSendable(draft)) return
      const goal = goalOf(draft.production)
      const content = {
        prompt: draft.prompt,
        budget: draft.production.limits,
        ...(goal && { goal }),
        ...toInputSelection(draft.inputDraft),
      }
      start(
        async () => ({ ...content, selection: await captureAssistantSelection(editor) }),
        () =>
          dock.setState({
            ...{ prompt: '', inputDraft: EMPTY_ASSISTANT_INPUT, importError: '', sentCount: draft.sentCount + 1 },
            // It was for that request only.
            production: DEFAULT_PRODUCTION_DRAFT,
          }),
      )
    },
    /** The runtime takes the budget, the selection and the inputs of the first attempt. */
    retry(this: void) {
      const last = cache.getQueryData(queryKey)?.messages.findLast(({ role }) => role === 'user')
      if (last) start(() => editor.flushPersistence().then(() => ({ prompt: last.text, retryMessageId: last.id })))
    },
    stop: () => begin(stop.mutate),
    reset: () => begin(reset.mutate),
    answer: (id: string, allow: boolean) => begin(() => permission.mutate({ id, allow })),
    refresh: (onSuccess: () => void) => begin(() => refresh.mutate(undefined, { onSuccess })),
    async adopt(this: void, restored: AssistantConversation) {
      begin(() => dock.setState({ route: {} }))
      await showConversation(cache, scope, restored)
    },
  }
}

function isSendable({ prompt, importing, production }: AssistantDockState): boolean {
  return /\S/.test(prompt) && prompt.length <= ASSISTANT_INPUT_MAX_CHARS && !importing && validProductionDraft(production)
}
