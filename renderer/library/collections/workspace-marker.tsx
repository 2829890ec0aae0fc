import type { MouseEvent } from 'react'
import { classNames } from '../../foundation/controls'
import { CutText, libraryEntityControlClassName } from '../../foundation/page-chrome'
import type { Translate } from '../../foundation/texts/i18n'

/** Where a project or World is kept, as its users call the place. */
export interface WorkspaceMarker {
  name: string
  /** What that means for whoever wonders. */
  meaning?: string | undefined
}

export const describeWorkspace = (isPersonal: boolean, t: Translate): WorkspaceMarker =>
  isPersonal
    ? { name: t('worlds.sync.personalMarker'), meaning: t('worlds.sync.personalMeaning') }
    : { name: t('worlds.sync.localSharedMarker'), meaning: t('worlds.sync.localSharedMeaning') }

interface WorkspaceLineProps {
  marker: WorkspaceMarker
  /** Of the card, which a click here is meant for. */
  onClick?: ((event: MouseEvent) => void) | undefined
  className?: string
}

/** Below the name on a card, where it covers no picture. */
export function WorkspaceLine({ marker: { name, meaning }, onClick, className }: WorkspaceLineProps) {
  return (
    <CutText className={classNames('text-xs text-fg-muted', className)}>
      <span title={meaning} className={libraryEntityControlClassName} onClick={onClick}>
        {name}
      </span>
    </CutText>
  )
}
