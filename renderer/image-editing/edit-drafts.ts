import { type RefObject, useEffect, useRef, useState } from 'react'
import { isRecord } from '#schema/record-reading'
import { useBeforeLeaving } from '../foundation/use-before-leaving'
import type { EditSubject } from './edited-node'
import type { MaskStroke } from './mask/mask-strokes'

interface EditDraft {
  key: string
  prompt: string
  strokes: readonly MaskStroke[]
}

const STORAGE_KEY = 'tovan-studio-image-edit-drafts:v1'
const MOST = 10
const PAUSE_MS = 500

/**
 * What was written and painted for an edit of this picture, until the picture is another one or a copy of it is made. A stray press of
 * Escape, an order that is refused and a session that ends all take the dialog away, and painting an area anew takes minutes.
 */
export function useEditDraft(operation: string, { windowId, blobHash }: EditSubject) {
  const key = [operation, windowId, blobHash].join(' ')
  const [draft, setDraft] = useState<EditDraft>(() => readDrafts().find((kept) => kept.key === key) ?? { key, prompt: '', strokes: [] })
  const unstored = useRef<EditDraft>(undefined)
  useEffect(() => {
    const timer = setTimeout(() => storeDraft(unstored), PAUSE_MS)
    return () => clearTimeout(timer)
  }, [draft])
  useEffect(() => () => storeDraft(unstored), [])
  useBeforeLeaving(() => {
    storeDraft(unstored)
    return false
  })
  function edit(patch: Partial<EditDraft>) {
    unstored.current = { ...draft, ...patch }
    setDraft(unstored.current)
  }
  return { ...draft, edit, forget: () => edit({ prompt: '', strokes: [] }) }
}

/** All drafts are one text, which would be too long to write for each letter. */
function storeDraft(unstored: RefObject<EditDraft | undefined>) {
  const draft = unstored.current
  if (!draft) return
  unstored.current = undefined
  const others = readDrafts().filter(({ key }) => key !== draft.key)
  const drafts = draft.prompt || draft.strokes.length > 0 ? [...others, draft].slice(-MOST) : others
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
