/*
 * Lays out an import button followed by whatever further actions the caller passes.
 */
import { Upload } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../foundation/controls'

export interface ListImportActionsProps {
  /**
   * The caller runs the import and sets `loading` for as long as it takes; nothing here tracks it
   * or reports a failure.
   */
  importAction: { label: string; loading: boolean; onClick: () => void }
  children?: ReactNode
}

/** What can be done to a whole list, at the end of its header. */
export function ListImportActions({ importAction, children }: ListImportActionsProps) {
  return (
    <div className="flex flex-wrap items-center justify-end gap-2">
      <Button
        type="button"
        variant="ghostSecondary"
        iconLeft={<Upload size={16} />}
        loading={importAction.loading}
        onClick={importAction.onClick}
      >
        {importAction.label}
      </Button>
      {children}
    </div>
  )
}
