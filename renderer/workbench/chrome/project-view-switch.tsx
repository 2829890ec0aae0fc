/*
 * Offers the two views of a project as a pair of icon segments. The current view comes from the
 * caller, and a choice goes back to it through onViewChange, so nothing is remembered here.
 */
import { Folder, Layers } from 'lucide-react'
import { Segment, Segments } from '../../foundation/controls'
import { WithTooltip } from '../../foundation/overlays'
import type { IconComponent } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import type { ProjectView } from '../editor/project-view'
import { CanvasChromeBar } from './canvas-chrome-bar'

export interface ProjectViewSwitchProps {
  view: ProjectView
  onViewChange: (view: ProjectView) => void
}

/** Shows the project as a canvas or as a folder. */
export function ProjectViewSwitch({ view, onViewChange }: ProjectViewSwitchProps) {
  const { t } = useI18n()
  // The chosen value is narrowed before it is passed on: "folder" stays "folder", and whatever
  // else comes back counts as "canvas", so the caller gets a valid ProjectView.
  return (
    <CanvasChromeBar>
      <Segments
        aria-label={t('canvas.projectView.label')}
        value={view}
        onValueChange={(chosen) => onViewChange(chosen === 'folder' ? 'folder' : 'canvas')}
      >
        <ViewOption view="canvas" icon={Layers} label={t('canvas.projectView.canvas')} />
        <ViewOption view="folder" icon={Folder} label={t('canvas.projectView.folder')} />
      </Segments>
    </CanvasChromeBar>
  )
}

/**
 * The icon carries no text, so the label serves both as the tooltip and as the accessible name.
 */
function ViewOption({ view, icon: Icon, label }: { view: ProjectView; icon: IconComponent; label: string }) {
  return (
    <WithTooltip tooltip={label} side="bottom">
      <Segment value={view} aria-label={label}>
        <Icon size={16} />
      </Segment>
    </WithTooltip>
  )
}
