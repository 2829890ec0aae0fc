import { useState } from 'react'
import { isRecord } from '#schema/record-reading'
import type { EditSubject } from './edited-node'
import type { MaskStroke } from './mask/mask-strokes'

interface EditDraft {
  key: string
  prompt: string
  strokes: readonly MaskStroke[]
}

const STORAGE_KEY = 'tovan-studio-image-edit-drafts:v1'
const MOST = 10

/**
 * What was written and painted for an edit of this picture, until the picture is another one. A stray press of Escape, an order that is
 * refused and a session that ends all take the dialog away, and painting an area anew takes minutes.
 */
export function useEditDraft(operation: string, { windowId, blobHash }: EditSubject) {
  const key = [operation, windowId, blobHash].join(' ')
  const [draft, setDraft] = useState<EditDraft>(() => readDrafts().find((kept) => kept.key === key) ?? { key, prompt: '', strokes: [] })
  function edit(patch: Partial<EditDraft>) {
    const next = { ...draft, ...patch }
    setDraft(next)
    const others = readDrafts().filter((kept) => kept.key !== key)
    store(next.prompt || next.strokes.length > 0 ? [...others, next].slice(-MOST) : others)
  }
  return { ...draft, edit }
}

function store(drafts: EditDraft[]) {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(drafts))
  } catch {
    // Then it lasts as long as the dialog.
  }
}

/** The latest last. */
function readDrafts(): EditDraft[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isDraft) : []
  } catch {
    return []
  }
}

const isDraft = (value: unknown): value is EditDraft =>
  isRecord(value) && typeof value.key === 'string' && typeof value.prompt === 'string' && Array.isArray(value.strokes)
