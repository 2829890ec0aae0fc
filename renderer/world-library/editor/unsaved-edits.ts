import { isRecord } from '#schema/record-reading'
import { emptyAssetForm } from '#interface-rules/world-assets/index'
import type { EditorSession, EditorTarget } from './use-editor-session'

interface UnsavedEdit {
  worldId: string
  /** The name of the script's asset that is being made, which only its own editor can link when it is saved. */
  startName?: string | undefined
  session: EditorSession
}

const STORAGE_KEY = 'tovan-studio-unsaved-asset-edits:v1'

/**
 * By visit, the latest last, until it is saved or discarded. Signing in, the way to the settings and a folder that is away for a moment
 * all take the page away, and the user's work must not go with it. The window may be closed from there, so they are stored, too.
 */
const edits = new Map<string, UnsavedEdit>(readStored().map((edit) => [edit.session.key, edit]))

export function keepUnsavedEdit(edit: UnsavedEdit): void {
  edits.delete(edit.session.key)
  edits.set(edit.session.key, edit)
  store()
}

export function forgetUnsavedEdit(sessionKey: string): void {
  if (edits.delete(sessionKey)) store()
}

/** Without a target, what was last worked on in this World. */
export function findUnsavedEdit(worldId: string, target?: EditorTarget, startName?: string): EditorSession | undefined {
  return [...edits.values()].findLast(
    (edit) =>
      edit.worldId === worldId &&
      (!target || (edit.session.kind === target.kind && edit.session.id === target.id)) &&
      (edit.session.id !== null || edit.startName === startName),
  )?.session
}

function store() {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify([...edits.values()]))
  } catch {
    // Then they last as long as the window.
  }
}

function readStored(): UnsavedEdit[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isUnsavedEdit).map(withoutPictures) : []
  } catch {
    return []
  }
}

function isUnsavedEdit(edit: unknown): edit is UnsavedEdit {
  return isRecord(edit) && isRecord(edit.session) && typeof edit.session.key === 'string' && isRecord(edit.session.unsavedForm)
}

/** A chosen picture that no asset has is cleared away between two sessions. */
function withoutPictures({ session, ...edit }: UnsavedEdit): UnsavedEdit {
  const { pendingImage: _image, pendingReference: _reference, ...kept } = session
  return { ...edit, session: { ...kept, unsavedForm: { ...emptyAssetForm, ...session.unsavedForm } } }
}
