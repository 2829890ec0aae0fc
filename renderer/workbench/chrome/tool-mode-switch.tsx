/*
 * Draws the switch between selecting on the canvas and moving it. The mode belongs to the caller:
 * a click on an option reports that option's mode, and the switch looks different only once the
 * caller passes the new mode in.
 */
import { Hand, MousePointer2 } from 'lucide-react'
import { Segment, Segments } from '../../foundation/controls'
import type { IconComponent } from '../../foundation/page-chrome'
import './canvas-chrome.css'
import { ToolbarTooltip } from './toolbar-tooltip'

/** Whether a press on the canvas selects or moves it. */
export type CanvasToolMode = 'select' | 'pan'

export interface ToolModeSwitchProps {
  mode: CanvasToolMode
  labels: { toolToggle: string; selectTool: string; panTool: string }
  /** Also called for the mode that is on already. */
  onModeChange: (mode: CanvasToolMode) => void
}

export function ToolModeSwitch({ mode, labels, onModeChange }: ToolModeSwitchProps) {
  // The group has no change handler of its own. Each option reports its click directly, which is
  // why a click on the mode already in use is reported as well.
  return (
    <Segments aria-label={labels.toolToggle} value={mode} data-mode={mode} className="tool-mode-switch">
      <ToolModeSwitchOption mode="select" icon={MousePointer2} label={labels.selectTool} shortcut="V" onChoose={onModeChange} />
      <ToolModeSwitchOption mode="pan" icon={Hand} label={labels.panTool} shortcut="H" onChoose={onModeChange} />
    </Segments>
  )
}

export interface ToolModeSwitchOptionProps {
  mode: CanvasToolMode
  icon: IconComponent
  label: string
  /**
   * Shown as a single key cap in the tooltip; nothing here listens for the key.
   */
  shortcut: string
  onChoose: (mode: CanvasToolMode) => void
}

function ToolModeSwitchOption({ mode, icon: Icon, label, shortcut, onChoose }: ToolModeSwitchOptionProps) {
  return (
    <ToolbarTooltip label={label} shortcut={[shortcut]}>
      <Segment value={mode} aria-label={label} onClick={() => onChoose(mode)}>
        <Icon size={15} />
      </Segment>
    </ToolbarTooltip>
  )
}
