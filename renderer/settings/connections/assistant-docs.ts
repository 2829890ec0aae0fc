import type { AssistantHost } from '#bridge/assistant-connections'

/** How to set up each assistant, on pages of their makers. The addresses are settings of the build; without one there is no link. */
export const assistantDocs: Readonly<Record<AssistantHost, string | undefined>> = {
  codex: import.meta.env.VITE_ASSISTANT_DOCS_CODEX,
  'claude-code': import.meta.env.VITE_ASSISTANT_DOCS_CLAUDE_CODE,
  workbuddy: import.meta.env.VITE_ASSISTANT_DOCS_WORKBUDDY,
}
