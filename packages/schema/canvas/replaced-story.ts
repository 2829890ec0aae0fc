import { createId } from './create-id'
import { hashStableValue } from './stable-hash'

/** Of a text node in which an agent has laid out its story. */
export interface ReplaceableStory {
  text?: string | undefined
  /** Stands for the text as the agent left it, which may be a whole chapter. */
  agentStorySignature?: string
  /** The user's text that the agent replaced by its own. */
  replacedStory?: { id: string; text: string } | undefined
}

/** The text that an agent gives a node. Of several in a row the user's own is kept. */
export function replaceStory(before: ReplaceableStory, next: string): ReplaceableStory {
  const { text, replacedStory } = before
  // Words that stay are still the user's when the agent comes back.
  if (text === next) return { text }
  const isUsers = Boolean(text?.trim()) && !isStoryOfAgent(before)
  return {
    text: next,
    agentStorySignature: hashStableValue(next),
    replacedStory: isUsers ? { id: createId('story'), text: text! } : replacedStory,
  }
}

export const isStoryOfAgent = ({ text, agentStorySignature }: ReplaceableStory) =>
  agentStorySignature !== undefined && hashStableValue(text) === agentStorySignature
