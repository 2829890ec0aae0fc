import { isRecord } from '#schema/record-reading'
import type { AssetMentionReference } from '#schema/prompts/mentions/asset-mentions'
import { StoredValue } from '../library/browser-store/stored-value'

export interface TextDraft {
  text: string
  references: AssetMentionReference[]
  /** The stored text that it was begun with. */
  begunWith: string
}

interface UnsavedText extends TextDraft {
  /** Names its field: a shot's id for the shot's prompt. */
  field: string
}

const MOST = 10

/** The latest last. A crash, the end of the user's session and a shot that is deleted elsewhere close an editor without asking. */
const stored = new StoredValue('tovan-studio-unsaved-texts:v1', (value) => (Array.isArray(value) ? value.filter(isUnsavedText) : undefined))

export const findUnsavedText = (field: string): TextDraft | undefined => stored.get()?.find((text) => text.field === field)

/** Without a draft it is forgotten. */
export function keepUnsavedText(field: string, draft?: TextDraft): void {
  const known = stored.get() ?? []
  const others = known.filter((text) => text.field !== field)
  if (!draft && others.length === known.length) return
  try {
    stored.set(draft ? [...others, { ...draft, field }].slice(-MOST) : others)
  } catch {
    // Then it lasts as long as the editor.
  }
}

const isUnsavedText = (value: unknown): value is UnsavedText =>
  isRecord(value) &&
  [value.field, value.text, value.begunWith].every((field) => typeof field === 'string') &&
  Array.isArray(value.references)
