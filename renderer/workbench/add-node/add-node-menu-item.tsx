/*
 * Draws one node type as a menu entry with its title, an optional badge and a description. The
 * type decides the icon and colour, and a choice hands the same module object back through
 * onCreateModule. In a panel the entry acts on release of the primary button, because it sets
 * onRelease on MenuEntry.
 */
import { Badge } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { getWorkbenchNodeDefinition } from '../node-types/node-definitions'
import { getWorkbenchNodeTitle } from '../node-types/node-title'
import { MenuEntry, type MenuPresentation } from './menu-entry'
import type { NodeMenuModule } from './node-menu-groups'

export interface AddNodeMenuItemProps<Module> {
  module: Module
  optional: boolean
  presentation: MenuPresentation
  onCreateModule: (module: Module) => void
}

/** One type of node. */
export function AddNodeMenuItem<Module extends NodeMenuModule>({
  module,
  optional,
  presentation,
  onCreateModule,
}: AddNodeMenuItemProps<Module>) {
  const { t } = useI18n()
  const { type, title, description } = module
  // A type without a definition gets neither icon nor colour; MenuEntry then leaves the icon out.
  const { icon, ink } = getWorkbenchNodeDefinition(type) ?? {}
  return (
    <MenuEntry presentation={presentation} icon={icon} ink={ink} onRelease onSelect={() => onCreateModule(module)}>
      <span className="grid min-w-0 flex-1 py-1">
        <span className="flex items-center gap-2">
          {getWorkbenchNodeTitle(type, t, title)}
          {optional && <Badge className="ms-auto">{t('canvas.modulePicker.optional')}</Badge>}
        </span>
        {description && <span className="text-2xs whitespace-normal text-fg-muted">{description}</span>}
      </span>
    </MenuEntry>
  )
}
