/*
 * Shows the toolbar for a selected group or a loose selection and picks its buttons from the
 * props. Nothing is stored here: what is open, downloading or selected comes from the caller, and
 * clicks go back through callbacks. `PanelButton` gives the plain buttons their tooltip, while
 * tidying up and downloading have components of their own, the first to anchor a confirmation, the
 * second to explain why it is unavailable.
 */
import { BrushCleaning, Clapperboard, FolderDown, Group, Trash2, Ungroup } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import type { CanvasGroupColor } from '#schema/canvas/canvas-document'
import type { ArrangementMode } from '#schema/canvas/layout/arrange-boxes'
import { Button, type ButtonProps } from '../../foundation/controls'
import { FloatingPanel, FloatingPanelContent, FloatingPanelTrigger } from '../../foundation/overlays'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useI18n } from '../../foundation/texts/i18n'
import { CanvasChromeBar, CanvasChromeRule } from '../chrome/canvas-chrome-bar'
import { CanvasSmartLayoutConfirmContent } from '../chrome/smart-layout-confirm'
import { ToolbarTooltip } from '../chrome/toolbar-tooltip'
import { CanvasGroupArrangeMenu } from './canvas-group-arrange-menu'
import { CanvasGroupBackgroundPicker } from './canvas-group-background-picker'

export interface CanvasGroupPanelProps {
  /** The panel belongs to a group, and otherwise to a loose selection. */
  grouped: boolean
  /**
   * When false, both the arrange menu and the tidy-up button are left out.
   */
  arrangeable: boolean
  backgroundColor?: CanvasGroupColor | undefined
  /** The stored images and videos of the group's nodes. */
  packageItemCount: number
  /**
   * Puts the download button into its loading state and takes its icon away.
   */
  packageDownloading: boolean
  smartArrangeOpen: boolean
  /** Those that would move. With fewer than two there is nothing to tidy up. */
  smartArrangeNodeCount: number
  onBackgroundColorChange: (color: CanvasGroupColor) => void
  /** Asks for the confirmation, which shows when `smartArrangeOpen` is set. */
  onSmartArrange: () => void
  /**
   * Called here only with false, when the confirmation closes or is cancelled. Opening goes
   * through `onSmartArrange` instead.
   */
  onSmartArrangeOpenChange: (open: boolean) => void
  onSmartArrangeConfirm: () => void
  onArrange: (mode: ArrangementMode) => void
  onPackageDownload: () => void
  onGroup: () => void
  onUngroup: () => void
  onDelete: () => void
  /**
   * Without it there is no composition button, and a loose selection has none in either case.
   */
  onCreateComposition?: (() => void) | undefined
}

/** What can be done with a group or with several selected nodes. */
export function CanvasGroupPanel(props: CanvasGroupPanelProps) {
  const { grouped, arrangeable, smartArrangeNodeCount, onCreateComposition } = props
  const { t } = useI18n()
  const groupLabel = t(grouped ? 'canvas.groups.ungroup' : 'canvas.groups.group')
  return (
    <CanvasChromeBar role="toolbar">
      <PanelButton
        label={groupLabel}
        shortcut={['⌘', 'G']}
        icon={grouped ? <Ungroup size={16} /> : <Group size={16} />}
        aria-keyshortcuts="Meta+G Control+G"
        onClick={grouped ? props.onUngroup : props.onGroup}
      />
      {grouped && (
        <>
          <CanvasGroupBackgroundPicker value={props.backgroundColor} onChange={props.onBackgroundColorChange} />
          <CanvasChromeRule />
        </>
      )}
      {arrangeable && <CanvasGroupArrangeMenu onArrange={props.onArrange} />}
      {!grouped && arrangeable && smartArrangeNodeCount > 1 && <SmartArrange {...props} />}
      <PackageDownload {...props} />
      {grouped && onCreateComposition && (
        <PanelButton label={t('canvas.groups.createComposition')} icon={<Clapperboard size={16} />} onClick={onCreateComposition} />
      )}
      <PanelButton
        label={t(grouped ? 'canvas.groups.deleteGroup' : 'canvas.groups.deleteSelection')}
        icon={<Trash2 size={16} />}
        onClick={props.onDelete}
      />
    </CanvasChromeBar>
  )
}

interface PanelButtonProps extends ButtonProps, Pick<ComponentProps<typeof ToolbarTooltip>, 'label' | 'shortcut' | 'hidden'> {
  icon: ReactNode
  /** Takes the place of the label in the tooltip. */
  hint?: string
}

/**
 * The remaining props are spread last, so a caller can replace the button's defaults, its variant
 * for example. `label` stays the accessible name even where `hint` replaces it in the tooltip.
 */
function PanelButton({ label, hint = label, shortcut, hidden, icon, ...props }: PanelButtonProps) {
  return (
    <ToolbarTooltip label={hint} shortcut={shortcut} hidden={hidden ?? false}>
      <Button type="button" variant="ghost" size="icon" aria-label={label} {...props}>
        {icon}
      </Button>
    </ToolbarTooltip>
  )
}

/**
 * The open state is controlled: a click on the trigger only reports the wish to open, and the
 * confirmation appears once the caller sets `smartArrangeOpen`.
 */
function SmartArrange(props: CanvasGroupPanelProps) {
  const { smartArrangeOpen, onSmartArrangeOpenChange } = props
  const label = useI18n().t('canvas.smartLayout.selectionAction')
  return (
    <FloatingPanel open={smartArrangeOpen} onOpenChange={(open) => (open ? props.onSmartArrange() : onSmartArrangeOpenChange(false))}>
      <ToolbarTooltip label={label} hidden={smartArrangeOpen}>
        <FloatingPanelTrigger asChild>
          <Button type="button" variant="ghost" size="icon" aria-label={label}>
            <BrushCleaning size={16} />
          </Button>
        </FloatingPanelTrigger>
      </ToolbarTooltip>
      <FloatingPanelContent side="top" aria-label={label}>
        <CanvasSmartLayoutConfirmContent
          scope="selection"
          nodeCount={props.smartArrangeNodeCount}
          onCancel={() => onSmartArrangeOpenChange(false)}
          onConfirm={props.onSmartArrangeConfirm}
        />
      </FloatingPanelContent>
    </FloatingPanel>
  )
}

/** Tells why there is nothing to download. A disabled button would have no tooltip. */
function PackageDownload({ grouped, packageItemCount: count, packageDownloading, onPackageDownload }: CanvasGroupPanelProps) {
  const { t } = useI18n()
  // `aria-disabled` only describes the button and does not hold back clicks, so the click handler
  // has to check this as well.
  const isAvailable = grouped && count > 0
  // A loose selection with 3 media shows the count too, though they cannot be downloaded before
  // grouping.
  const label = count > 0 ? interpolateMessage(t('canvas.groups.packageDownloadCount'), { count }) : t('canvas.groups.packageDownload')
  // With 3 media in a group the hint is the label with its count; a group without media is told
  // so; a loose selection is told to group first, whatever the count.
  const hint = grouped ? (count > 0 ? label : t('canvas.groups.packageEmpty')) : t('canvas.groups.packageRequiresGroup')
  return (
    <PanelButton
      label={label}
      hint={hint}
      icon={!packageDownloading && <FolderDown size={16} />}
      loading={packageDownloading}
      aria-disabled={!isAvailable}
      onClick={() => isAvailable && onPackageDownload()}
    />
  )
}
