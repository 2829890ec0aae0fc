import type { ReactNode } from 'react'
import { Drawer, DrawerContent, DrawerTitle } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'

export interface FolderInspectorDrawerProps {
  open: boolean
  /** For assistive technology. */
  title: string
  onClose: () => void
  children: ReactNode
}

/** Shows the open node beside the cards. The cards stay in reach, so that one node after the other can be looked at. */
export function FolderInspectorDrawer({ open, title, onClose, children }: FolderInspectorDrawerProps) {
  const { t } = useI18n()
  return (
    <Drawer modal={false} open={open} onOpenChange={(isOpen) => isOpen || onClose()}>
      <DrawerContent
        closeLabel={t('common.actions.close')}
        showOverlay={false}
        aria-describedby={undefined}
        className="pt-14"
        onInteractOutside={(event) => event.preventDefault()}
      >
        <DrawerTitle className="sr-only">{title}</DrawerTitle>
        <div data-folder-inspector="" className="min-h-0 flex-1 overflow-y-auto">
          {children}
        </div>
      </DrawerContent>
    </Drawer>
  )
}
