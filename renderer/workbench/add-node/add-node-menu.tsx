/*
 * Draws the menu of node types in titled sections, followed by upload and paste. The modules pass
 * through buildNodeMenuGroups, which drops hidden types, sorts the rest and leaves out empty
 * sections, so callers may hand them over in any order. A choice travels from the entry straight
 * to onCreateModule; the menu keeps no state and never closes itself, which is left to whoever
 * shows it.
 */
import { ClipboardPaste, Upload } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { classNames } from '../../foundation/controls'
import { ContextMenuGroup, ContextMenuLabel, ContextMenuSeparator } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { AddNodeMenuItem } from './add-node-menu-item'
import './add-node-menu.css'
import { MenuAction } from './menu-action'
import type { MenuPresentation } from './menu-entry'
import { buildNodeMenuGroups, type NodeMenuModule } from './node-menu-groups'

export interface AddNodeMenuProps<Module> extends Omit<ComponentProps<'div'>, 'title' | 'onPaste' | 'children'> {
  modules: readonly Module[]
  onCreateModule: (module: Module) => void
  /**
   * Upload and paste are drawn only when both callbacks are given; passing just one offers
   * neither.
   */
  onUpload?: (() => void) | undefined
  onPaste?: (() => void) | undefined
  title?: string | undefined
  /** Also offers upload and paste. */
  showActions?: boolean
  presentation?: MenuPresentation
}

/** The node types that can be added, and the ways to bring something in. */
export function AddNodeMenu<Module extends NodeMenuModule>({
  modules,
  onCreateModule,
  onUpload,
  onPaste,
  title,
  showActions = true,
  presentation = 'panel',
  className,
  ...root
}: AddNodeMenuProps<Module>) {
  const { t } = useI18n()
  const headingId = useId()
  const isPanel = presentation === 'panel'
  // Within a context menu the group parts of that menu are used and the panel's surface classes
  // are left out.
  const Root = isPanel ? 'div' : ContextMenuGroup
  // The caller's props come after role and aria-labelledby and can replace them, while className
  // is joined to the panel's classes. CanvasContextMenu brings in its ref, position and event
  // handlers this way.
  return (
    <Root role="group" aria-labelledby={headingId} {...root} className={classNames(isPanel && 'menu-surface add-node-panel', className)}>
      <div id={headingId} className="px-[9px] pt-1.5 pb-1 text-sm font-semibold">
        {title ?? t('canvas.modulePicker.title')}
      </div>
      {buildNodeMenuGroups(modules).map(({ id, optional, modules: grouped }) => (
        <Section key={id} presentation={presentation} title={t(`canvas.modulePicker.groups.${id}`)}>
          {grouped.map((module) => (
            <AddNodeMenuItem
              key={module.type}
              module={module}
              optional={optional}
              presentation={presentation}
              onCreateModule={onCreateModule}
            />
          ))}
        </Section>
      ))}
      {showActions && onUpload && onPaste && (
        <>
          {isPanel ? <div aria-hidden className="menu-separator" /> : <ContextMenuSeparator />}
          <Section presentation={presentation} title={t('canvas.actionMenu.title')}>
            <MenuAction presentation={presentation} icon={Upload} label={t('canvas.actionMenu.upload')} onSelect={onUpload} />
            <MenuAction
              presentation={presentation}
              icon={ClipboardPaste}
              label={t('canvas.actionMenu.paste')}
              shortcut={['⌘', 'V']}
              onSelect={onPaste}
            />
          </Section>
        </>
      )}
    </Root>
  )
}

/**
 * Each section names itself through its own useId, so several sections, or several menus on one
 * page, never share a label id.
 */
function Section({ presentation, title, children }: { presentation: MenuPresentation; title: string; children: ReactNode }) {
  const titleId = useId()
  const [Group, Label] = presentation === 'panel' ? (['div', 'div'] as const) : ([ContextMenuGroup, ContextMenuLabel] as const)
  return (
    <Group role="group" aria-labelledby={titleId}>
      <Label id={titleId} className="menu-label">
        {title}
      </Label>
      {children}
    </Group>
  )
}
