import type { MouseEvent, SyntheticEvent } from 'react'
import { classNames } from '../../foundation/controls'
import { CutText, EditableWorkspaceTitle, libraryEntityControlClassName } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'

export interface LibraryEntityNaming {
  /** False refuses a name; `onInvalidRename` then tells the user why. */
  validateRename?: ((name: string) => boolean) | undefined
  onInvalidRename?: (() => void) | undefined
  /** Without it the name can't be changed. */
  onRename?: ((name: string) => Promise<unknown>) | undefined
}

interface LibraryEntityTitleProps extends LibraryEntityNaming {
  title: string
  /** Every new value starts editing. */
  editRequestKey: number
  /** Of the card or row, which a click on the name is meant for. */
  onClick?: ((event: MouseEvent) => void) | undefined
  className?: string
}

/** The name on a card or row, above the button that the whole card is. */
export function LibraryEntityTitle({
  title,
  editRequestKey,
  validateRename,
  onInvalidRename,
  onRename,
  onClick,
  className,
}: LibraryEntityTitleProps) {
  const { t } = useI18n()
  const look = classNames('h-6 text-base font-semibold tracking-title text-fg', className)
  if (!onRename) return <CutText className={look}>{title}</CutText>
  return (
    <div
      className={classNames(libraryEntityControlClassName, 'min-w-0', look)}
      onPointerDown={stop}
      onDoubleClick={stop}
      onClick={(event) => {
        event.stopPropagation()
        if (!(event.target as Element).closest('button, input, form')) onClick?.(event)
      }}
    >
      <EditableWorkspaceTitle
        value={title}
        labels={{ edit: t('common.actions.rename'), confirm: t('common.actions.save') }}
        editRequestKey={editRequestKey}
        validate={validateRename}
        onInvalid={onInvalidRename}
        onRename={onRename}
      />
    </div>
  )
}

const stop = (event: SyntheticEvent) => event.stopPropagation()
