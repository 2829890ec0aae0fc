/*
 * Draws the toolbar of the canvas from its props: the components here keep no state and report
 * each wish to their owner through a callback. `WorkbenchToolbar` hands all its props to the
 * picker, the arranging and the shortcut parts, each of which pairs a button with a floating
 * panel. Such a panel opens or closes only once the owner has changed the matching prop, and the
 * button's tooltip is hidden while it is open.
 */
import { BrushCleaning, Keyboard, Plus, Redo2, Undo2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, type ButtonProps } from '../../foundation/controls'
import { FloatingPanel, FloatingPanelContent, FloatingPanelTrigger } from '../../foundation/overlays'
import type { IconComponent } from '../../foundation/page-chrome'
import { AddNodeMenu } from '../add-node/add-node-menu'
import type { NodeMenuModule } from '../add-node/node-menu-groups'
import { CanvasChromeBar, CanvasChromeRule } from './canvas-chrome-bar'
import { ShortcutPanel } from './shortcut-panel'
import { CanvasSmartLayoutConfirmContent } from './smart-layout-confirm'
import { type CanvasToolMode, ToolModeSwitch } from './tool-mode-switch'
import { ToolbarTooltip } from './toolbar-tooltip'

/**
 * The buttons show icons only, so a label such as `undo` serves twice: as the tooltip and as the
 * button's accessible name. The labels of buttons with a panel name that panel too.
 */
export interface WorkbenchToolbarLabels {
  openTools: string
  toolToggle: string
  selectTool: string
  panTool: string
  undo: string
  redo: string
  smartArrange: string
  shortcuts: string
  /** Stands between two ways to do the same. */
  shortcutAlternative: string
}

/**
 * `Module` is left open here and held to `NodeMenuModule` only where the modules are listed. The
 * owner gets a chosen module back in its own type.
 */
export interface WorkbenchToolbarProps<Module> {
  /** The assistant's button, which may show nothing. */
  assistantTrigger?: ReactNode
  modules: readonly Module[]
  /**
   * The owner has to store what `onModulePickerOpenChange` reports and pass it back here, or the
   * picker never moves. The shortcut panel works in the same way.
   */
  modulePickerOpen: boolean
  onModulePickerOpenChange: (open: boolean) => void
  toolMode: CanvasToolMode
  onToolModeChange: (mode: CanvasToolMode) => void
  shortcutsOpen: boolean
  onShortcutsOpenChange: (open: boolean) => void
  /**
   * Passed to the menu as it is, whereas `onUpload` and `onPaste` are called only after a request
   * to close the picker.
   */
  onCreateModule: (module: Module) => void
  onUpload: () => void
  onPaste: () => void
  canUndo: boolean
  canRedo: boolean
  onUndo: () => void
  onRedo: () => void
  /**
   * When false, both the button and its panel are disabled.
   */
  canSmartArrange: boolean
  smartArrangeOpen: boolean
  smartArrangeNodeCount: number
  /** Asks for the confirmation, which shows when `smartArrangeOpen` is set. */
  onSmartArrange: () => void
  /**
   * Called with `false` only: a wish to open goes to `onSmartArrange` instead.
   */
  onSmartArrangeOpenChange: (open: boolean) => void
  onSmartArrangeConfirm: () => void
  labels: WorkbenchToolbarLabels
}

/** The bar at the bottom of the canvas. */
export function WorkbenchToolbar<Module extends NodeMenuModule>(props: WorkbenchToolbarProps<Module>) {
  const { labels, canUndo, canRedo, onUndo, onRedo } = props
  // The wrapper of `assistantTrigger` disappears when it has no content, and as the `peer` it
  // takes the rule after it along. For this it must hold nothing else, not even a space, and must
  // stay in front of that rule as its sibling. The key signs given to the tooltips are only shown;
  // no key is bound here.
  return (
    <CanvasChromeBar role="toolbar" className="fixed bottom-4 left-1/2 z-(--z-canvas-chrome) -translate-x-1/2">
      <div className="peer flex empty:hidden">{props.assistantTrigger}</div>
      <CanvasChromeRule className="peer-empty:hidden" />
      <ModulePicker {...props} />
      <ToolModeSwitch mode={props.toolMode} labels={labels} onModeChange={props.onToolModeChange} />
      <CanvasChromeRule />
      <ToolbarTooltip label={labels.undo} shortcut={['⌘', 'Z']}>
        <ToolbarButton icon={Undo2} aria-label={labels.undo} disabled={!canUndo} onClick={onUndo} />
      </ToolbarTooltip>
      <ToolbarTooltip label={labels.redo} shortcut={['⌘', '⇧', 'Z']}>
        <ToolbarButton icon={Redo2} aria-label={labels.redo} disabled={!canRedo} onClick={onRedo} />
      </ToolbarTooltip>
      <SmartArrange {...props} />
      <Shortcuts {...props} />
    </CanvasChromeBar>
  )
}

/**
 * Passes on whatever it doesn't use itself. Inside a trigger with `asChild`, the props that open
 * the panel arrive here and must reach the real button, or a click would do nothing.
 */
function ToolbarButton({ icon: Icon, ...props }: ButtonProps & { icon: IconComponent }) {
  return (
    <Button type="button" variant="ghost" size="icon" {...props}>
      <Icon size={16} />
    </Button>
  )
}

function ModulePicker<Module extends NodeMenuModule>(props: WorkbenchToolbarProps<Module>) {
  const { modules, labels, modulePickerOpen, onModulePickerOpenChange, onCreateModule } = props

  // Sends the request to close before the action, so an upload reaches the owner as
  // `onModulePickerOpenChange(false)` and then `onUpload()`. The other way round, the owner would
  // hear of the action while the picker still counts as open.
  function closeAndCall(act: () => void) {
    onModulePickerOpenChange(false)
    act()
  }

  return (
    <FloatingPanel open={modulePickerOpen} onOpenChange={onModulePickerOpenChange}>
      <ToolbarTooltip label={labels.openTools} hidden={modulePickerOpen}>
        <FloatingPanelTrigger asChild>
          <Button type="button" variant="ghost" size="icon" aria-label={labels.openTools}>
            <Plus size={18} className="add-node-plus" />
          </Button>
        </FloatingPanelTrigger>
      </ToolbarTooltip>
      <FloatingPanelContent side="top" variant="bare" aria-label={labels.openTools}>
        <AddNodeMenu
          modules={modules}
          onCreateModule={onCreateModule}
          onUpload={() => closeAndCall(props.onUpload)}
          onPaste={() => closeAndCall(props.onPaste)}
        />
      </FloatingPanelContent>
    </FloatingPanel>
  )
}

/**
 * Splits one open-change callback in two. A click on the button calls `onSmartArrange`, and the
 * panel appears only when the owner answers by setting `smartArrangeOpen`; dismissing it and
 * cancelling both end in `onSmartArrangeOpenChange(false)`. Confirming is passed on by itself,
 * with no request to close added here.
 */
function SmartArrange<Module>(props: WorkbenchToolbarProps<Module>) {
  const { labels, canSmartArrange, smartArrangeOpen, onSmartArrangeOpenChange } = props
  return (
    <FloatingPanel
      disabled={!canSmartArrange}
      open={smartArrangeOpen}
      onOpenChange={(open) => (open ? props.onSmartArrange() : onSmartArrangeOpenChange(false))}
    >
      <ToolbarTooltip label={labels.smartArrange} hidden={smartArrangeOpen}>
        <FloatingPanelTrigger asChild>
          <ToolbarButton icon={BrushCleaning} aria-label={labels.smartArrange} disabled={!canSmartArrange} />
        </FloatingPanelTrigger>
      </ToolbarTooltip>
      <FloatingPanelContent side="top" aria-label={labels.smartArrange}>
        <CanvasSmartLayoutConfirmContent
          scope="canvas"
          nodeCount={props.smartArrangeNodeCount}
          onCancel={() => onSmartArrangeOpenChange(false)}
          onConfirm={props.onSmartArrangeConfirm}
        />
      </FloatingPanelContent>
    </FloatingPanel>
  )
}

/**
 * The tooltip names two ways to the same panel, `?` and `⌘ /`, joined by `shortcutAlternative`. It
 * only tells of these keys: what opens the panel here is the button.
 */
function Shortcuts<Module>({ labels, shortcutsOpen, onShortcutsOpenChange }: WorkbenchToolbarProps<Module>) {
  return (
    <FloatingPanel open={shortcutsOpen} onOpenChange={onShortcutsOpenChange}>
      <ToolbarTooltip
        label={labels.shortcuts}
        shortcut={['?']}
        alternative={{ text: labels.shortcutAlternative, shortcut: ['⌘', '/'] }}
        hidden={shortcutsOpen}
      >
        <FloatingPanelTrigger asChild>
          <ToolbarButton icon={Keyboard} aria-label={labels.shortcuts} />
        </FloatingPanelTrigger>
      </ToolbarTooltip>
      <FloatingPanelContent side="top" collisionPadding={16} aria-label={labels.shortcuts} className="shortcut-panel-surface">
        <ShortcutPanel />
      </FloatingPanelContent>
    </FloatingPanel>
  )
}
