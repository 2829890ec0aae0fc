import { Plus, Redo2, Undo2 } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger, WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import type { LibraryViewMode } from '../../library/collections/library-view-mode'
import { AddNodeMenu, type AddNodeMenuProps } from '../../workbench/add-node/add-node-menu'
import type { NodeMenuModule } from '../../workbench/add-node/node-menu-groups'
import { ResourceBrowserToolbar } from '../../library/collections/resource-browser'

export interface FolderToolbarProps<Module> {
  view: LibraryViewMode
  onViewChange: (view: LibraryViewMode) => void
  search: string
  onSearchChange: (search: string) => void
  pickerOpen: boolean
  onPickerOpenChange: (open: boolean) => void
  /** What the menu offers that adds nodes. */
  adding: Pick<AddNodeMenuProps<Module>, 'modules' | 'onCreateModule' | 'onUpload' | 'onPaste'>
  canUndo: boolean
  canRedo: boolean
  onUndo: () => void
  onRedo: () => void
}

export function FolderToolbar<Module extends NodeMenuModule>(props: FolderToolbarProps<Module>) {
  const { t } = useI18n()
  const { pickerOpen, onPickerOpenChange, adding } = props
  const createLabel = t('projectFolder.create')
  return (
    <ResourceBrowserToolbar
      view={props.view}
      onViewChange={props.onViewChange}
      search={props.search}
      onSearchChange={props.onSearchChange}
      searchPlaceholder={t('projectFolder.search')}
      actions={
        <div className="flex gap-0.5">
          <Popover open={pickerOpen} onOpenChange={onPickerOpenChange}>
            <WithTooltip tooltip={createLabel} side="bottom">
              <PopoverTrigger asChild>
                <Button type="button" variant="ghost" size="icon" aria-label={createLabel}>
                  <Plus />
                </Button>
              </PopoverTrigger>
            </WithTooltip>
            <PopoverContent variant="bare" side="bottom" align="start" sideOffset={6} aria-label={createLabel}>
              <AddNodeMenu {...adding} />
            </PopoverContent>
          </Popover>
          <HistoryButton icon={Undo2} label={t('canvas.toolbar.undo')} disabled={!props.canUndo} onClick={props.onUndo} />
          <HistoryButton icon={Redo2} label={t('canvas.toolbar.redo')} disabled={!props.canRedo} onClick={props.onRedo} />
        </div>
      }
    />
  )
}

interface HistoryButtonProps {
  icon: typeof Undo2
  label: string
  disabled: boolean
  onClick: () => void
}

function HistoryButton({ icon: Icon, label, disabled, onClick }: HistoryButtonProps) {
  return (
    <WithTooltip tooltip={label} side="bottom">
      <Button type="button" variant="ghost" size="icon" aria-label={label} disabled={disabled} onClick={onClick}>
        <Icon />
      </Button>
    </WithTooltip>
  )
}
