import { useState } from 'react'
import {
  type CollectionClickSelection,
  getCollectionClickSelection,
  getCollectionContextSelection,
  getCollectionItemClickSelection,
  type SelectionModifiers,
} from '../../foundation/selection'
import { retainSelections } from './home-selection'

export interface HomeSelection {
  ids: ReadonlySet<string>
  /** Whether anything is selected. Plain clicks then select instead of opening. */
  active: boolean
  update: (ids: ReadonlySet<string>) => void
  /** For a click on an item. */
  activate: (id: string, click: SelectionModifiers & { detail: number }, open: () => void) => void
  toggle: (id: string) => void
  /** For a context menu, whose actions concern its own item only. */
  selectForMenu: (id: string) => void
  clear: () => void
}

const NOTHING: CollectionClickSelection = { selectedIds: new Set(), anchorId: null }

/** What is selected among the items shown, given in display order. Items that are no longer shown leave the selection. */
export function useHomeSelection(orderedIds: readonly string[]): HomeSelection {
  const [selection, setSelection] = useState<{ selectedIds: ReadonlySet<string>; anchorId: string | null }>(NOTHING)
  const ids = retainSelections(selection.selectedIds, orderedIds)
  const select = ({ selectedIds, anchorId }: { selectedIds: ReadonlySet<string>; anchorId: string | null }) => {
    const kept = retainSelections(selectedIds, orderedIds)
    setSelection({ selectedIds: kept, anchorId: kept.size > 0 ? anchorId : null })
  }
  if (ids !== selection.selectedIds) select({ ...selection, selectedIds: ids })

  const { anchorId } = selection
  const clicked = { orderedIds, selectedIds: ids, anchorId }
  return {
    ids,
    active: ids.size > 0,
    update: (selectedIds) => select({ selectedIds, anchorId }),
    activate(id, click, open) {
      // The second click of a double click would undo what the first one did.
      if (click.detail > 1) return
      const next = getCollectionItemClickSelection({ ...clicked, id, modifiers: click })
      if (next) select(next)
      else open()
    },
    toggle: (id) => select(getCollectionClickSelection({ ...clicked, id, modifiers: { ctrlKey: true, metaKey: false, shiftKey: false } })),
    selectForMenu(id) {
      if (ids.size > 0) select({ selectedIds: getCollectionContextSelection(id, ids), anchorId })
    },
    clear: () => select(NOTHING),
  }
}
