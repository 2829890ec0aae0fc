/*
 * Asks the user before nodes of the canvas are deleted. The editor's `pendingCanvasDeletion`
 * drives it: while it holds a plan the dialog is open, cancelling sets it to null, and confirming
 * calls `confirmCanvasDeletion`. `PendingCanvasDeletion` ties the dialog to the editor, and
 * `CanvasDeleteDialog` only chooses words and figures from what it is given.
 */
import { useEffect } from 'react'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { useLastPresent } from '../../library/use-last-present'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { getDeletionNoticeId } from './canvas-deletion-actions'
import type { ProductionImpact } from './canvas-deletion-plan'

/** Asks about the deletion that is waiting for the user. */
export function PendingCanvasDeletion() {
  const editor = useCanvasEditor()
  // Decides whether the dialog is open, while `shown` decides what it says. After a cancel this is
  // null at once, but a title such as "Delete this group of 2?" has to last until the fade is
  // over.
  const pending = useEditorState((state) => state.pendingCanvasDeletion)
  // Part of the notice's id. A cleanup keeps the id it was created with, so after a change of
  // project it is the former project's notice that goes.
  const projectId = useEditorState((state) => state.project.id)
  // It keeps its words while it fades out.
  const shown = useLastPresent(pending)
  // Its way back leads into this editor.
  useEffect(() => () => appToast.dismiss(getDeletionNoticeId(projectId)), [projectId])
  // No deletion has been asked for yet, so there is nothing to put into words.
  if (!shown) return null
  return (
    <CanvasDeleteDialog
      open={pending !== null}
      kind={shown.kind}
      count={shown.plan.windowIds.length}
      productionImpact={shown.plan.productionImpact}
      productionCount={shown.plan.productionCount}
      onOpenChange={(open) => !open && editor.set({ pendingCanvasDeletion: null })}
      onConfirm={() => void editor.confirmCanvasDeletion()}
    />
  )
}

interface CanvasDeleteDialogProps {
  open: boolean
  /**
   * `group` and `selection` differ in the title only; the other words are the same for both.
   */
  kind: 'node' | 'group' | 'selection'
  /** Of nodes. */
  count: number
  /** Tells of the production of a single script, whatever the kind. */
  productionImpact?: ProductionImpact | undefined
  /**
   * Shown only when it is above 0 and there is no `productionImpact`, whose figures already tell
   * of the one production.
   */
  productionCount?: number
  onOpenChange: (open: boolean) => void
  onConfirm: () => void
}

function CanvasDeleteDialog(props: CanvasDeleteDialogProps) {
  const { open, kind, count, productionImpact, productionCount = 0, onOpenChange, onConfirm } = props
  const { t, locale } = useI18n()
  // Both sets of texts have the same keys, so the rest of the dialog can build its keys from a
  // prefix without asking which one it is.
  const single = productionImpact ? 'canvas.productionDeleteDialog' : 'canvas.nodeDeleteDialog'
  // The impact outweighs the kind: with one, even a `group` is spoken of as a single production.
  // Without one, only `node` counts as single.
  const isSingle = productionImpact !== undefined || kind === 'node'
  const prefix = isSingle ? single : 'canvas.groupDeleteDialog'
  // For example, the kind `group` with a count of 2 and no impact takes `groupTitle`, which reads
  // "Delete this group of 2?" once the count is filled in.
  const title = isSingle ? t(`${single}.title`) : t(`canvas.groupDeleteDialog.${kind === 'group' ? 'groupTitle' : 'selectionTitle'}`)
  // The description is put together from three pieces with the middle one in bold. English needs
  // spaces between them; in the other languages this is `false`, which React renders as nothing,
  // and the pieces join up.
  const space = locale === 'en' && ' '
  return (
    <AlertDialog open={open} onOpenChange={onOpenChange}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{interpolateMessage(title, { count })}</AlertDialogTitle>
          <AlertDialogDescription>
            {t(`${prefix}.descriptionBefore`)}
            {space}
            <strong className="font-medium text-fg">{t(`${prefix}.worldContentRetained`)}</strong>
            {space}
            {t(`${prefix}.descriptionAfter`)}
          </AlertDialogDescription>
        </AlertDialogHeader>
        {!productionImpact && productionCount > 0 && (
          <p className="text-fg-secondary">
            {interpolateMessage(t('canvas.groupDeleteDialog.includesProduction'), { count: productionCount })}
          </p>
        )}
        {productionImpact && (
          <dl className="grid gap-2 rounded-lg bg-well p-3 text-xs">
            <ProductionImpactRow label={t('canvas.productionDeleteDialog.storyboards')} value={productionImpact.storyboardCount} />
            <ProductionImpactRow label={t('canvas.productionDeleteDialog.assets')} value={productionImpact.assetCount} />
            <ProductionImpactRow label={t('canvas.productionDeleteDialog.videos')} value={productionImpact.videoCount} />
            <ProductionImpactRow label={t('canvas.productionDeleteDialog.compositions')} value={productionImpact.compositionCount} />
            <ProductionImpactRow label={t('canvas.productionDeleteDialog.sharedAssets')} value={productionImpact.sharedAssetCount} />
          </dl>
        )}
        <AlertDialogFooter>
          <AlertDialogCancel>{t('common.actions.cancel')}</AlertDialogCancel>
          <AlertDialogAction
            onClick={(event) => {
              // It stays open until the deletion is stored.
              event.preventDefault()
              // With the default prevented, the click itself closes nothing. The dialog goes when
              // `pendingCanvasDeletion` becomes null.
              onConfirm()
            }}
          >
            {interpolateMessage(t(`${prefix}.confirm`), { count })}
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}

/**
 * HTML allows a `div` around a `dt` and its `dd` inside a `dl`, so the row can be laid out without
 * losing the link between name and figure. `tabular-nums` gives all digits the same width, which
 * keeps the figures aligned below each other.
 */
function ProductionImpactRow({ label, value }: { label: string; value: number }) {
  return (
    <div className="flex justify-between gap-x-4">
      <dt className="text-fg-secondary">{label}</dt>
      <dd className="font-medium tabular-nums">{value}</dd>
    </div>
  )
}
