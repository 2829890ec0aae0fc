import { Columns3, LayoutGrid, Rows3 } from 'lucide-react'
import { useState } from 'react'
import type { ArrangementMode } from '#schema/canvas/layout/arrange-boxes'
import { Button } from '../../foundation/controls'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { ToolbarTooltip } from '../chrome/toolbar-tooltip'

const MODES = [
  { mode: 'grid', icon: LayoutGrid },
  { mode: 'horizontal', icon: Columns3 },
  { mode: 'vertical', icon: Rows3 },
] as const

export function CanvasGroupArrangeMenu({ onArrange }: { onArrange: (mode: ArrangementMode) => void }) {
  const { t } = useI18n()
  const [open, setOpen] = useState(false)
  const label = t('canvas.groups.arrange.label')
  return (
    <DropdownMenu modal={false} open={open} onOpenChange={setOpen}>
      <ToolbarTooltip label={label} hidden={open}>
        <DropdownMenuTrigger asChild>
          <Button type="button" variant="ghost" size="icon" aria-label={label}>
            <LayoutGrid size={16} />
          </Button>
        </DropdownMenuTrigger>
      </ToolbarTooltip>
      <DropdownMenuContent side="top" onPointerDown={(event) => event.stopPropagation()}>
        {MODES.map(({ mode, icon: Icon }) => (
          <DropdownMenuItem key={mode} onSelect={() => onArrange(mode)}>
            <Icon size={16} />
            {t(`canvas.groups.arrange.${mode}`)}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
