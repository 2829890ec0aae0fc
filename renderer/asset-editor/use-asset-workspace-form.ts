import { type Dispatch, type SetStateAction, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { isEqual } from '#schema/is-equal'
import type { WorldAssetForm } from '#interface-rules/world-assets/index'

interface Draft {
  sourceKey: string | null
  form: WorldAssetForm | null
  /** The stored asset that it was last edited beside. */
  base?: WorldAssetForm | undefined
}

/**
 * The edited copy of an asset. Each field follows the stored asset, which an agent may change meanwhile, until the user edits it. The
 * edits stay until `sourceKey` names another asset, which may have edits from before.
 */
export function useAssetWorkspaceForm(
  sourceKey: string | null,
  canonicalForm: WorldAssetForm,
  unsavedForm: WorldAssetForm | null = null,
  unsavedBase?: WorldAssetForm,
): { form: WorldAssetForm; setForm: Dispatch<SetStateAction<WorldAssetForm>> } {
  const [draft, setDraft] = useState<Draft>({ sourceKey, form: unsavedForm, base: unsavedBase })
  if (draft.sourceKey !== sourceKey) setDraft({ sourceKey, form: unsavedForm, base: unsavedBase })

  const canonical = useRef(canonicalForm)
  useLayoutEffect(() => {
    canonical.current = canonicalForm
  })
  const setForm = useCallback((next: SetStateAction<WorldAssetForm>) => {
    setDraft((current) => {
      const base = canonical.current
      return { ...current, base, form: typeof next === 'function' ? next(followStored(current, base)) : next }
    })
  }, [])

  const form = useMemo(
    () => (draft.sourceKey === sourceKey ? followStored(draft, canonicalForm) : canonicalForm),
    [draft, sourceKey, canonicalForm],
  )
  // Saved: what changes from now on is news again.
  if (draft.form && draft.sourceKey === sourceKey && isEqual(form, canonicalForm)) setDraft({ sourceKey, form: null })
  return { form, setForm }
}

function followStored({ form, base }: Draft, stored: WorldAssetForm): WorldAssetForm {
  if (!form || !base || base === stored) return form ?? stored
  const untouched = Object.entries(stored).filter(([field]) =>
    isEqual(form[field as keyof WorldAssetForm], base[field as keyof WorldAssetForm]),
  )
  return { ...form, ...Object.fromEntries(untouched) }
}
