/*
 * Lays out the head of a side panel: an optional back button, the title above its description, and
 * at the end the controls that are passed as children.
 */
import type { ReactNode } from 'react'
import { AppPageBackButton, type AppPageBackButtonProps, CutText } from '../../foundation/page-chrome'

interface PanelHeaderProps {
  title: string
  description: string
  /**
   * Left out where there is nothing to go back to, as in the material library.
   */
  back?: AppPageBackButtonProps
  children?: ReactNode
}

export function PanelHeader({ title, description, back, children }: PanelHeaderProps) {
  return (
    <header className="flex flex-none items-center gap-2 p-4 pb-3">
      {back && <AppPageBackButton {...back} />}
      <div className="min-w-0 flex-1">
        <h3 className="font-semibold">{title}</h3>
        <CutText className="text-xs text-fg-muted">{description}</CutText>
      </div>
      {children}
    </header>
  )
}
