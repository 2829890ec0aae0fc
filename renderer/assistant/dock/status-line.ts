/*
 * Maps the conversation to the message key of its status line, and tool names to labels. Both
 * check assistantToolNames first, so that no key is built for an unknown tool.
 */
import type { AssistantConversation } from '#schema/records/assistant-conversation'
import { assistantToolNames } from '../../foundation/texts/assistant-tool-texts'
import type { Translate } from '../../foundation/texts/i18n'
import type { MessageKey } from '../../foundation/texts/messages'

/** What the assistant is doing; undefined while no turn runs. */
export function statusLineKey(state: AssistantConversation | null): MessageKey | undefined {
  // Also covers a null state.
  if (state?.status !== 'running') return undefined
  const { activity, permission, phase = 'thinking', run } = state
  // Order matters: a known tool comes before a waiting permission, and that before a waiting run;
  // the phase is the fallback.
  if (activity && assistantToolNames.has(activity)) return `assistantRuntime.tools.${activity}`
  if (permission) return 'assistantRuntime.pending'
  return run?.status === 'waiting' ? 'assistantRuntime.production.status.waiting' : `assistantRuntime.${phase}`
}

/**
 * An unknown tool shows its raw name.
 */
export const toolLabel = (tool: string, t: Translate) => (assistantToolNames.has(tool) ? t(`assistantRuntime.tools.${tool}`) : tool)
