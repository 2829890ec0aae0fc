import type { ComponentProps, ReactNode } from 'react'
import type { ImageSize } from '#schema/generation/image-edit-layout'
import { Button, classNames, Spinner, ViewfinderCorners } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import type { Saving } from './use-saving'
import './image-editing.css'

interface ImageEditingWorkbenchDialogProps {
  title: string
  description: string
  contentWidth: number
  cost?: ReactNode
  saveLabel: string
  saveAsCopyLabel?: string
  saveDisabled: boolean
  saving: Saving
  /** There is something that a stray press beside the dialog must not throw away. */
  holdsWork?: boolean
  children: ReactNode
}

const LEAST_WIDTH = 640
/** With the edges. */
const PADDING = 42

/** What all edit dialogs have around their own controls. */
export function ImageEditingWorkbenchDialog(props: ImageEditingWorkbenchDialogProps) {
  const { t } = useI18n()
  const { saveAsCopyLabel = t('canvas.imageEditor.saveAsCopy') } = props
  const { busyMode, error, save, close } = props.saving
  const disabled = props.saveDisabled || busyMode !== null
  return (
    <Dialog open onOpenChange={close}>
      <DialogContent
        className="grid-cols-[minmax(0,1fr)]"
        style={{ maxWidth: Math.max(LEAST_WIDTH, props.contentWidth + PADDING) }}
        onInteractOutside={(event) => props.holdsWork && event.preventDefault()}
      >
        <DialogHeader>
          <DialogTitle>{props.title}</DialogTitle>
          <DialogDescription className="sr-only">{props.description}</DialogDescription>
        </DialogHeader>
        {props.children}
        <EditAlert>{error}</EditAlert>
        <DialogFooter className="items-center">
          <div aria-live="polite" className="mr-auto flex items-center gap-2 text-xs text-fg-muted">
            {props.cost}
          </div>
          <Button type="button" variant="ghost" disabled={busyMode !== null} onClick={close}>
            {t('common.actions.cancel')}
          </Button>
          <Button type="button" variant="secondary" disabled={disabled} loading={busyMode === 'copy'} onClick={() => save('copy')}>
            {saveAsCopyLabel}
          </Button>
          <Button type="button" disabled={disabled} loading={busyMode === 'save'} onClick={() => save('save')}>
            {props.saveLabel}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

export function EditAlert({ children }: { children: string | false | undefined }) {
  if (!children) return null
  return (
    <p role="alert" className="text-xs text-fg-danger">
      {children}
    </p>
  )
}

/** Keeps its proportions when the row is narrower than it is. */
export function ImageEditingPreview({ size, className, ...props }: ComponentProps<'div'> & { size: ImageSize }) {
  const style = { width: size.width, aspectRatio: `${size.width} / ${size.height}` }
  return <div {...props} className={classNames('image-edit-preview', className)} style={style} />
}

/** In the place of a picture that isn't there. */
export function MissingPreview({ size, failed }: { size: ImageSize; failed: boolean | undefined }) {
  const { t } = useI18n()
  return (
    <ImageEditingPreview size={size} role="status" className="flex items-center justify-center gap-2 bg-none text-fg-muted">
      <ViewfinderCorners />
      {!failed && <Spinner />}
      {t(failed ? 'canvas.imageEditor.loadFailed' : 'canvas.imageEditor.loading')}
    </ImageEditingPreview>
  )
}

export function PreviewImage({ className = 'inset-0 size-full', ...props }: ComponentProps<'img'>) {
  const alt = useI18n().t('canvas.imageEditor.previewAlt')
  return <img {...props} alt={alt} draggable={false} className={classNames('pointer-events-none absolute max-w-none', className)} />
}
