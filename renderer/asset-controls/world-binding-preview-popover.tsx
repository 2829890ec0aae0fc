import { type ReactElement, type ReactNode, useState } from 'react'
import { FloatingPanel, FloatingPanelContent, FloatingPanelTrigger } from '../foundation/overlays'
import { CutText, type IconComponent } from '../foundation/page-chrome'

export interface WorldBindingPreviewPopoverProps {
  trigger: ReactElement
  icon: IconComponent
  /** A short caption above the title. */
  eyebrow: string
  title: string
  /** Gets what closes the panel. */
  footer: (close: () => void) => ReactNode
  disabled?: boolean
  children: ReactNode
}

/** Shows what a project is bound to while the pointer rests on its button. */
export function WorldBindingPreviewPopover({
  trigger,
  icon: Icon,
  eyebrow,
  title,
  footer,
  disabled = false,
  children,
}: WorldBindingPreviewPopoverProps) {
  const [open, setOpen] = useState(false)
  return (
    <FloatingPanel openOn="hover" disabled={disabled} open={open} onOpenChange={setOpen}>
      <FloatingPanelTrigger asChild>{trigger}</FloatingPanelTrigger>
      <FloatingPanelContent
        side="top"
        align="end"
        aria-label={title}
        className="flex h-96 w-64 flex-col gap-3"
        onPointerDown={(event) => event.stopPropagation()}
      >
        <header className="flex items-center gap-2.5">
          <span className="grid size-9 flex-none place-items-center rounded-md bg-card3 text-fg-secondary">
            <Icon size={18} />
          </span>
          <div className="min-w-0">
            <p className="text-2xs text-fg-muted">{eyebrow}</p>
            <h2 className="font-semibold">
              <CutText>{title}</CutText>
            </h2>
          </div>
        </header>
        <div className="flex min-h-0 flex-1 flex-col">{children}</div>
        <footer className="flex gap-2 *:flex-1">{footer(() => setOpen(false))}</footer>
      </FloatingPanelContent>
    </FloatingPanel>
  )
}
