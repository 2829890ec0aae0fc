/*
 * Shows the media and fields of an item, either in a drawer or as a section of the page.
 * InspectorDrawer picks the presentation, and the drawer then picks a stacked body or one with
 * columns. The caller holds the open state: the close button of the section only calls
 * onOpenChange(false) and waits for new props.
 */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../controls'
import { Drawer, DrawerBody, DrawerContent, DrawerDescription, DrawerFooter, DrawerHeader, DrawerTitle } from '../overlays'
import { CutText } from './cut-text'
import './inspector-drawer.css'

export interface InspectorDrawerProps {
  open: boolean
  title: ReactNode
  /** For assistive technology only. */
  description: string
  closeLabel: string
  /** The media block. */
  image: ReactNode
  fields: ReactNode
  /** A panel before the media, such as a history. The stacked layout never shows it. */
  leadingPanel?: ReactNode
  leadingPanelOpen?: boolean | undefined
  headerActions?: ReactNode
  footerActions?: ReactNode
  /** `media-details` sets panel, media and fields side by side where the window has room. */
  layout?: 'stacked' | 'media-details'
  /** `inline` is a section of the page instead of a drawer at its edge. */
  presentation?: 'drawer' | 'inline'
  onOpenChange: (open: boolean) => void
}

/** Shows one item's media beside its fields. */
export function InspectorDrawer({ presentation = 'drawer', ...props }: InspectorDrawerProps) {
  if (presentation === 'drawer') return <InspectorInDrawer {...props} />
  // The section has no closed look, so it is unmounted when not open and its content loses its
  // state. The drawer gets `open` as a prop instead.
  return props.open ? <InspectorInPage {...props} /> : null
}

/**
 * A panel without leadingPanelOpen counts as open; without a panel the answer is false, whatever
 * leadingPanelOpen says.
 */
const isPanelOpen = ({ leadingPanel, leadingPanelOpen }: InspectorDrawerProps) => Boolean(leadingPanel) && (leadingPanelOpen ?? true)

/**
 * Ignores `layout`: panel, media and fields share one scrolling column between header and footer.
 * A closed panel is unmounted here, while MediaDetailsBody keeps it.
 */
function InspectorInPage(props: InspectorDrawerProps) {
  const { title, description, closeLabel, image, fields, leadingPanel, headerActions, footerActions, onOpenChange } = props
  return (
    <section aria-label={description} className="flex h-full min-h-0 flex-col">
      <header className="flex min-h-15 items-center gap-2 border-b border-border px-5 py-2">
        <h2 className="min-w-0 flex-1 text-base font-semibold">
          <CutText>{title}</CutText>
        </h2>
        {headerActions}
        <Button type="button" variant="ghost" size="icon" aria-label={closeLabel} onClick={() => onOpenChange(false)}>
          <X />
        </Button>
      </header>
      <div className="grid min-h-0 flex-1 auto-rows-max gap-5 overflow-y-auto p-5">
        {isPanelOpen(props) && leadingPanel}
        {image}
        {fields}
      </div>
      {footerActions && <DrawerFooter>{footerActions}</DrawerFooter>}
    </section>
  )
}

/**
 * data-panel follows the props alone, so it reads "open" in the stacked layout too, where no panel
 * is rendered. A style for the panel has to look at data-layout as well.
 */
function InspectorInDrawer(props: InspectorDrawerProps) {
  const { open, title, description, closeLabel, headerActions, layout = 'stacked', onOpenChange } = props
  return (
    <Drawer open={open} onOpenChange={onOpenChange}>
      <DrawerContent
        closeLabel={closeLabel}
        data-layout={layout}
        data-panel={isPanelOpen(props) ? 'open' : undefined}
        className="inspector-drawer"
        onOpenAutoFocus={focusDrawer}
      >
        <DrawerHeader>
          <DrawerTitle className="flex-1">{title}</DrawerTitle>
          {headerActions}
        </DrawerHeader>
        <DrawerDescription className="sr-only">{description}</DrawerDescription>
        {layout === 'stacked' ? <StackedBody {...props} /> : <MediaDetailsBody {...props} />}
      </DrawerContent>
    </Drawer>
  )
}

/** Not its first button, which may be the one that deletes. */
function focusDrawer(event: Event) {
  // Without this, the default focus move would still take place. The drawer element is read from
  // currentTarget, which is set only while the event is being handled, so this can't be put off to
  // a later callback.
  event.preventDefault()
  const drawer = event.currentTarget as HTMLElement
  drawer.focus({ preventScroll: true })
}

function StackedBody({ image, fields, footerActions }: InspectorDrawerProps) {
  return (
    <>
      <DrawerBody className="grid auto-rows-max gap-6">
        {image}
        {fields}
      </DrawerBody>
      {footerActions && <DrawerFooter>{footerActions}</DrawerFooter>}
    </>
  )
}

/**
 * A closed panel stays in the tree and so keeps its state, such as a scroll position or a
 * half-filled field. `inert` takes it out of the tab order and hides it from assistive technology
 * meanwhile.
 */
function MediaDetailsBody(props: InspectorDrawerProps) {
  const { image, fields, leadingPanel, footerActions } = props
  return (
    <div className="inspector-columns">
      {leadingPanel && (
        <div inert={!isPanelOpen(props)} className="inspector-panel">
          <div className="inspector-panel-content">{leadingPanel}</div>
        </div>
      )}
      <div className="inspector-media">{image}</div>
      <div className="inspector-details">
        <div className="inspector-fields">{fields}</div>
        {footerActions && <DrawerFooter>{footerActions}</DrawerFooter>}
      </div>
    </div>
  )
}
