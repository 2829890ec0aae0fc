import type { ReactNode, Ref } from 'react'
import { classNames } from '../foundation/controls'

export interface ScriptDialogFooterProps {
  notices?: ReactNode
  className?: string
  /** For those who place notices of their own here. */
  noticeRef?: Ref<HTMLDivElement>
}

/** A dialog's row of notices. It takes no room while it is empty. */
export function ScriptDialogFooter({ notices, className, noticeRef }: ScriptDialogFooterProps) {
  return (
    <div
      ref={noticeRef}
      data-script-dialog-footer=""
      data-script-dialog-notices=""
      className={classNames('flex min-w-0 items-center justify-center gap-2 *:min-w-0 empty:hidden', className)}
    >
      {notices}
    </div>
  )
}
