import { useLayoutEffect, useRef, useState } from 'react'
import type { GenerationMode } from '#schema/generation/media-requests'
import type { ReferencePolicy } from '#schema/production/reference-policy'
import type { JsonRecord } from '#schema/record-reading'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { WorldAssetKind } from '#schema/records/world'
import { findAssetCardById, type WorldAssetForm } from '#interface-rules/world-assets/index'
import type { WorldContent } from '../use-world-content'
import { findUnsavedEdit, forgetUnsavedEdit } from './unsaved-edits'

export interface EditorTarget {
  kind: WorldAssetKind
  /** Null while a new asset is being made. */
  id: string | null
}

/** One visit of the editor, with all that is forgotten when it ends. The first save of a new asset doesn't end it. */
export interface EditorSession extends EditorTarget {
  key: string
  /** Chosen, but not stored with the asset before the next save. */
  pendingImage?: StoredAsset | undefined
  pendingReference?: StoredAsset | undefined
  referenceRemoved?: boolean
  /** As this visit last saved it. */
  savedForm?: WorldAssetForm
  /** What this visit goes on with, after the page was away. */
  unsavedForm?: WorldAssetForm
  /** The stored asset beside which that was typed. */
  unsavedBase?: WorldAssetForm
  /** What the asset said when that was begun. */
  textsBeforeEditing?: JsonRecord | undefined
  nameError?: boolean
  historyOpen?: boolean
  /** Holds as long as the default is the one under which it was chosen. */
  modeChoice?: { mode: GenerationMode; defaultMode: GenerationMode }
  stylePolicy?: ReferencePolicy
}

export type EditorNavigation = ReturnType<typeof useEditorSession>

interface Start extends Pick<WorldContent, 'bundle' | 'groups'> {
  /** Without one, the editor goes on with what wasn't saved. */
  target: EditorTarget | null | undefined
  /** Of the asset that the host wants to be made. */
  name: string | undefined
}

/** What is open in the editor, and the guard that every way out of it passes. */
export function useEditorSession({ bundle, groups, target, name }: Start, onClosed: () => void) {
  const worldId = bundle.world.id
  const startSession = (next: EditorTarget): EditorSession => findUnsavedEdit(worldId, next, name) ?? { ...next, key: crypto.randomUUID() }
  const [session, setSession] = useState(() => {
    if (target) return startSession(target)
    const unsaved = findUnsavedEdit(worldId)
    // Its asset may have been deleted since.
    return unsaved && (unsaved.id === null || findAssetCardById(groups[unsaved.kind], unsaved.id)) ? unsaved : null
  })
  const requestCloseRef = useRef<(() => void) | null>(null)
  const pendingNavigation = useRef<(() => void) | null>(null)
  const latest = useRef(session)
  useLayoutEffect(() => {
    latest.current = session
  }, [session])

  /** The editor may ask about unsaved changes first, or refuse while it saves; the step then waits until it closes. */
  function requestNavigation(step: () => void) {
    if (!latest.current || !requestCloseRef.current) return step()
    pendingNavigation.current = step
    requestCloseRef.current()
  }

  function closeAssetEditor() {
    const step = pendingNavigation.current
    if (latest.current) forgetUnsavedEdit(latest.current.key)
    pendingNavigation.current = latest.current = null
    setSession(null)
    onClosed()
    step?.()
  }

  return {
    session,
    requestCloseRef,
    requestNavigation,
    closeAssetEditor,
    cancelNavigation: () => void (pendingNavigation.current = null),
    /** A step for `requestNavigation`. */
    openEditor: (next: EditorTarget) => setSession(startSession(next)),
    closeEditorOf: (assetIds: readonly string[]) => {
      if (assetIds.some((id) => id === latest.current?.id)) closeAssetEditor()
    },
    // These two belong to the visit of this render: what arrives after a wait never lands on the asset that was opened next.
    isStillOpen: () => session !== null && latest.current?.key === session.key,
    updateSession: (patch: Partial<EditorSession> | ((open: EditorSession) => Partial<EditorSession>)) =>
      setSession((open) =>
        open && open.key === session?.key ? { ...open, ...(typeof patch === 'function' ? patch(open) : patch) } : open,
      ),
  }
}
