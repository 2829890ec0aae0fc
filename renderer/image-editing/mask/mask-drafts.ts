import { useState } from 'react'
import { isRecord } from '#schema/record-reading'
import type { EditSubject } from '../edited-node'
import type { MaskStroke } from './mask-strokes'

interface MaskDraft {
  key: string
  prompt: string
  strokes: readonly MaskStroke[]
}

const STORAGE_KEY = 'tovan-studio-mask-drafts:v1'
const MOST = 10

/**
 * What was painted and written for an edit of this picture, until the picture is another one. A stray press of Escape, an order that is
 * refused and a session that ends all take the dialog away, and painting an area anew takes minutes.
 */
export function useMaskDraft(operation: string, { windowId, blobHash }: EditSubject) {
  const key = [operation, windowId, blobHash].join(' ')
  const [draft, setDraft] = useState<MaskDraft>(() => readDrafts().find((kept) => kept.key === key) ?? { key, prompt: '', strokes: [] })
  function edit(patch: Partial<MaskDraft>) {
    const next = { ...draft, ...patch }
    setDraft(next)
    const others = readDrafts().filter((kept) => kept.key !== key)
    store(next.prompt || next.strokes.length > 0 ? [...others, next].slice(-MOST) : others)
  }
  return { ...draft, edit }
}

function store(drafts: MaskDraft[]) {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(drafts))
  } catch {
    // Then it lasts as long as the dialog.
  }
}

/** The latest last. */
function readDrafts(): MaskDraft[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isDraft) : []
  } catch {
    return []
  }
}

const isDraft = (value: unknown): value is MaskDraft =>
  isRecord(value) && typeof value.key === 'string' && typeof value.prompt === 'string' && Array.isArray(value.strokes)
