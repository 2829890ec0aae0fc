import { isRecord } from '#schema/record-reading'
import type { AssetMentionReference } from '#schema/prompts/mentions/asset-mentions'
import { StoredValue } from '../../library/browser-store/stored-value'

export interface PromptDraft {
  text: string
  references: AssetMentionReference[]
  /** The stored prompt that it was begun with. */
  begunWith: string
}

interface UnsavedPrompt extends PromptDraft {
  shotId: string
}

const MOST = 10

/** The latest last. A crash and the end of the user's session close the editor without asking. */
const stored = new StoredValue('tovan-studio-unsaved-prompts:v1', (value) =>
  Array.isArray(value) ? value.filter(isUnsavedPrompt) : undefined,
)

export const findUnsavedPrompt = (shotId: string): PromptDraft | undefined => stored.get()?.find((prompt) => prompt.shotId === shotId)

/** Without a draft it is forgotten. */
export function keepUnsavedPrompt(shotId: string, draft?: PromptDraft): void {
  const known = stored.get() ?? []
  const others = known.filter((prompt) => prompt.shotId !== shotId)
  if (!draft && others.length === known.length) return
  try {
    stored.set(draft ? [...others, { ...draft, shotId }].slice(-MOST) : others)
  } catch {
    // Then it lasts as long as the editor.
  }
}

const isUnsavedPrompt = (value: unknown): value is UnsavedPrompt =>
  isRecord(value) &&
  [value.shotId, value.text, value.begunWith].every((field) => typeof field === 'string') &&
  Array.isArray(value.references)
