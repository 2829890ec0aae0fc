import { createId } from './create-id'

/** Of an image node for which an agent has ordered a picture. */
export interface ReplaceablePrompt {
  prompt?: string | undefined
  /** The prompt as the agent left it. */
  agentPrompt?: string
  /** The user's prompt that the agent replaced by its own. */
  replacedPrompt?: { id: string; prompt: string } | undefined
}

/** The prompt that an agent gives a node. Of several in a row the user's own is kept. */
export function replacePrompt({ prompt, agentPrompt, replacedPrompt }: ReplaceablePrompt, next: string): ReplaceablePrompt {
  // Words that stay are still the user's when the agent comes back.
  if (prompt === next) return {}
  const isUsers = Boolean(prompt?.trim()) && prompt !== agentPrompt
  return {
    prompt: next,
    agentPrompt: next,
    replacedPrompt: isUsers ? { id: createId('prompt'), prompt: prompt! } : replacedPrompt,
  }
}
