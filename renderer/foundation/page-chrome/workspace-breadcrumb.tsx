import { ChevronRight } from 'lucide-react'
import type { MouseEventHandler, ReactNode } from 'react'
import { classNames } from '../controls'
import { AppPageBackButton } from './app-page-back-button'
import type { IconComponent } from './icon-component'
import './page-chrome.css'

export interface WorkspaceBreadcrumbProps {
  /** A text, or a component such as an `EditableWorkspaceTitle`. */
  title: ReactNode
  backIcon: IconComponent
  backLabel: string
  onBack: MouseEventHandler<HTMLButtonElement>
  /** Keeps presses from what lies beneath, such as a canvas. */
  stopPointerDown?: boolean
  /** A `left-…` utility moves it clear of the rail. */
  className?: string | undefined
}

export function WorkspaceBreadcrumb({
  title,
  backIcon: BackIcon,
  backLabel,
  onBack,
  stopPointerDown = false,
  className,
}: WorkspaceBreadcrumbProps) {
  return (
    <div
      data-slot="workspace-breadcrumb"
      className={classNames('workspace-breadcrumb', className)}
      onPointerDown={stopPointerDown ? (event) => event.stopPropagation() : undefined}
    >
      <AppPageBackButton label={backLabel} onClick={onBack} />
      <div className="workspace-breadcrumb-chip">
        <span aria-hidden className="flex items-center gap-1 text-fg-muted">
          <BackIcon size={16} />
          <ChevronRight size={12} />
        </span>
        {typeof title === 'string' ? <span className="wrap-anywhere">{title}</span> : title}
      </div>
    </div>
  )
}
