import type { ComponentProps, ReactElement } from 'react'
import { ShortcutKeys } from '../../foundation/controls'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../foundation/overlays'

export interface ToolbarTooltipContentProps {
  label: string
  /** One key cap for each. */
  shortcut?: readonly string[] | undefined
  /** Another way to do the same, and the text before it. */
  alternative?: { text: string; shortcut: readonly string[] } | undefined
}

function ToolbarTooltipContent({ label, shortcut, alternative }: ToolbarTooltipContentProps) {
  return (
    <>
      {label}
      {shortcut && <ShortcutKeys keys={shortcut} />}
      {shortcut && alternative && (
        <>
          <span className="text-fg-muted">{alternative.text}</span>
          <ShortcutKeys keys={alternative.shortcut} />
        </>
      )}
    </>
  )
}

export interface ToolbarTooltipProps extends ToolbarTooltipContentProps, Pick<ComponentProps<typeof TooltipContent>, 'align'> {
  /** While what the button opens is open, the tooltip would lie over it. */
  hidden?: boolean
  children: ReactElement
}

/** Names the button below it, and its keys. */
export function ToolbarTooltip({ hidden = false, align, children, ...content }: ToolbarTooltipProps) {
  return (
    <Tooltip disableHoverableContent>
      <TooltipTrigger
        asChild
        // A panel that closes gives the focus back, and the tooltip would lie over what came of it.
        onFocus={(event) => {
          if (!event.currentTarget.matches(':focus-visible')) event.preventDefault()
        }}
      >
        {children}
      </TooltipTrigger>
      {!hidden && (
        <TooltipContent side="top" sideOffset={10} align={align}>
          <ToolbarTooltipContent {...content} />
        </TooltipContent>
      )}
    </Tooltip>
  )
}
