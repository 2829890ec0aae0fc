import { Ellipsis, Merge, Split, Trash2 } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuSeparator, DropdownMenuTrigger } from '../../foundation/overlays'
import { useDialogText } from '../use-dialog-text'

export interface ShotActionMenuProps {
  disabled: boolean
  onMergeWithNext: (() => void) | undefined
  onSplit: (() => void) | undefined
  onDelete: () => void
}

export function ShotActionMenu({ disabled, onMergeWithNext, onSplit, onDelete }: ShotActionMenuProps) {
  const text = useDialogText()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild disabled={disabled}>
        <Button type="button" variant="ghostSecondary" size="iconSm" aria-label={text('shots.actions')} className="-mt-1">
          <Ellipsis />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {onMergeWithNext && (
          <DropdownMenuItem onSelect={onMergeWithNext}>
            <Merge />
            {text('prompts.mergeWithNext')}
          </DropdownMenuItem>
        )}
        {onSplit && (
          <DropdownMenuItem onSelect={onSplit}>
            <Split />
            {text('prompts.splitShot')}
          </DropdownMenuItem>
        )}
        {(onMergeWithNext || onSplit) && <DropdownMenuSeparator />}
        <DropdownMenuItem destructive disabled={disabled} onSelect={onDelete}>
          <Trash2 />
          {text('prompts.deleteShot')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
