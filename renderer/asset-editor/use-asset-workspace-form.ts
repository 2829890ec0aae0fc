import { type Dispatch, type SetStateAction, useCallback, useLayoutEffect, useRef, useState } from 'react'
import type { WorldAssetForm } from '#interface-rules/world-assets/index'

/**
 * The edited copy of an asset. It follows the stored asset until it is first set, and from then on keeps the edits until
 * `sourceKey` names another asset, which may have edits from before.
 */
export function useAssetWorkspaceForm(
  sourceKey: string | null,
  canonicalForm: WorldAssetForm,
  unsavedForm: WorldAssetForm | null = null,
): { form: WorldAssetForm; setForm: Dispatch<SetStateAction<WorldAssetForm>> } {
  const [draft, setDraft] = useState<{ sourceKey: string | null; form: WorldAssetForm | null }>({ sourceKey, form: unsavedForm })
  if (draft.sourceKey !== sourceKey) setDraft({ sourceKey, form: unsavedForm })

  const canonical = useRef(canonicalForm)
  useLayoutEffect(() => {
    canonical.current = canonicalForm
  })
  const setForm = useCallback((next: SetStateAction<WorldAssetForm>) => {
    setDraft((current) => ({ ...current, form: typeof next === 'function' ? next(current.form ?? canonical.current) : next }))
  }, [])

  return { form: (draft.sourceKey === sourceKey && draft.form) || canonicalForm, setForm }
}
