import type { AssistantConversation } from '#schema/records/assistant-conversation'

/** One finished turn in the project of the test editor. */
export const conversation = (changes: Partial<AssistantConversation> = {}): AssistantConversation => ({
  ...{ conversationId: 'talk', projectId: 'project', createdAt: 1, updatedAt: 1, engine: 'builtin', editable: true, status: 'ready' },
  messages: [
    { id: 'asked', role: 'user', text: 'Draw the ferry' },
    { id: 'answered', role: 'assistant', text: 'Done.' },
  ],
  ...changes,
})
