/*
 * Lays out a workspace header in zones for leading content, center and actions. WorkspaceHeaderBar
 * places the zones and adds a back and a close button according to the labels it gets;
 * WorkspaceHeaderIdentity draws icon, title and description and can fill the leading zone. Both
 * buttons share one onClose callback.
 */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, classNames } from '../controls'
import { DialogClose } from '../overlays'
import { AppPageBackButton } from './app-page-back-button'
import { CutText } from './cut-text'
import type { IconComponent } from './icon-component'
import './page-chrome.css'

export interface WorkspaceHeaderIdentityProps {
  icon: IconComponent
  /** `filled` frames the icon. */
  iconVariant?: 'filled' | 'plain'
  title: ReactNode
  truncateTitle?: boolean
  /** Several parts stand in a row. */
  description?: ReactNode
  className?: string | undefined
}

export function WorkspaceHeaderIdentity({
  icon: Icon,
  iconVariant = 'filled',
  title,
  truncateTitle = true,
  description,
  className,
}: WorkspaceHeaderIdentityProps) {
  // Shared by both branches below, so a title looks the same cut or wrapped. Only a plain string
  // is cut: a component goes into the div even with truncateTitle, and long words break there only
  // when truncateTitle is false.
  const titleLook = 'text-lg leading-tight font-semibold tracking-title'
  return (
    <div className={classNames('flex min-w-0 items-center', iconVariant === 'filled' ? 'gap-3' : 'gap-2', className)}>
      <span aria-hidden className={`workspace-header-icon-${iconVariant}`}>
        <Icon size={20} />
      </span>
      <div className="min-w-0 flex-1">
        {truncateTitle && typeof title === 'string' ? (
          <CutText className={titleLook}>{title}</CutText>
        ) : (
          <div className={classNames(titleLook, !truncateTitle && 'wrap-anywhere')}>{title}</div>
        )}
        {description && <CutText className="text-xs text-fg-muted tabular-nums *:not-last:me-1">{description}</CutText>}
      </div>
    </div>
  )
}

export interface WorkspaceHeaderBarProps {
  leading: ReactNode
  center?: ReactNode
  actions?: ReactNode
  /** With `onClose`, a back button of this name stands first. */
  backLabel?: string | undefined
  /** A close button of this name stands last. */
  closeLabel?: string | undefined
  /** Without it, the close button closes the dialog around the header. */
  onClose?: (() => void) | undefined
  /** For headers whose content needs more room than a narrow window has. */
  responsive?: boolean
  className?: string | undefined
}

export function WorkspaceHeaderBar({
  leading,
  center,
  actions,
  backLabel,
  closeLabel,
  onClose,
  responsive = false,
  className,
}: WorkspaceHeaderBarProps) {
  // `center` affects the layout only together with `responsive`. It is tested for truthiness here
  // and again below, so the class that expects a center zone is never set without one.
  const layout = !responsive ? 'workspace-header-row' : center ? 'workspace-header-layout-with-center' : 'workspace-header-layout'
  return (
    <header data-workspace-header="" className={classNames('workspace-header', layout, className)}>
      <div data-workspace-header-zone="leading">
        {backLabel && onClose && <AppPageBackButton label={backLabel} onClick={() => onClose()} />}
        <div className="min-w-0 flex-1">{leading}</div>
      </div>
      {center && <div data-workspace-header-zone="center">{center}</div>}
      <div data-workspace-header-zone="actions">
        {actions}
        {closeLabel && <CloseButton label={closeLabel} onClose={onClose} />}
      </div>
    </header>
  )
}

function CloseButton({ label, onClose }: { label: string; onClose: (() => void) | undefined }) {
  // The inner arrow function keeps the click event from onClose, which takes no arguments. Without
  // onClose the button has no handler of its own.
  const button = (
    <Button type="button" variant="secondary" size="iconLg" aria-label={label} onClick={onClose && (() => onClose())}>
      <X />
      <span className="sr-only">{label}</span>
    </Button>
  )
  // This relies on a dialog around the header, so a header outside of one has to pass onClose
  // along with closeLabel. asChild puts the closing behavior on this button instead of nesting it
  // in a second one.
  return onClose ? button : <DialogClose asChild>{button}</DialogClose>
}
