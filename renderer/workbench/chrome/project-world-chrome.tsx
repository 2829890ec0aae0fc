/*
 * Shows the project's world as a small cover button, with a popover that previews the world. The
 * name and the preview arrive separately, and the name may be there first. The cover button and
 * the one in the popover's footer both end in the same onOpenWorldDialog call, so the caller
 * decides what opens.
 */
import { Globe } from 'lucide-react'
import { WorldBindingPreviewPopover } from '../../asset-controls'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import type { WorldPreviewSummary } from '../../library/worlds/world-preview'
import { WorldAssetStatLine, WorldPreviewMosaic } from '../../library/worlds/world-summary-card'

export interface ProjectWorldChromeProps {
  /**
   * Undefined when the project has no world; the footer's wording depends on that.
   */
  worldName?: string | undefined
  /** Absent while the world is being read. */
  worldPreview?: WorldPreviewSummary | undefined
  onOpenWorldDialog: () => void
}

/** The world of the open project. */
export function ProjectWorldChrome({ worldName, worldPreview, onOpenWorldDialog }: ProjectWorldChromeProps) {
  const { t } = useI18n()
  const name = worldName ?? t('canvas.toolbar.noActiveWorld')
  // The footer asks only whether there is a name: without one it offers to bind a world, with one
  // to open it.
  return (
    <WorldBindingPreviewPopover
      icon={Globe}
      eyebrow={t('worlds.library.title')}
      title={name}
      trigger={
        <Button
          type="button"
          variant="none"
          aria-label={`${t('canvas.toolbar.worldAssets')} · ${name}`}
          className="size-(--control-md) flex-none overflow-hidden rounded-[9px] bg-muted *:size-full"
          onClick={onOpenWorldDialog}
        >
          <WorldCover name={name} preview={worldPreview} />
        </Button>
      }
      footer={(close) => (
        <Button
          type="button"
          variant="secondary"
          onClick={() => {
            // Closed first, so that the popover isn't left open when the dialog is asked for.
            close()
            onOpenWorldDialog()
          }}
        >
          {t(worldName === undefined ? 'worlds.actions.bindWorld' : 'worlds.actions.openWorld')}
        </Button>
      )}
    >
      {worldName !== undefined && worldPreview ? (
        <>
          <div className="min-h-0 flex-1 overflow-hidden rounded-lg bg-muted *:size-full">
            <WorldPreviewMosaic worldName={worldName} images={worldPreview.images} />
          </div>
          <div className="mt-3 text-xs text-fg-muted tabular-nums">
            <WorldAssetStatLine preview={worldPreview} />
          </div>
        </>
      ) : (
        <div className="grid flex-1 place-content-center justify-items-center gap-3 px-3 text-center text-xs text-fg-secondary">
          <Globe size={32} className="text-fg-muted" />
          {t('worlds.binding.unboundDescription')}
        </div>
      )}
    </WorldBindingPreviewPopover>
  )
}

/** Too small for the frame that stands in for missing pictures. */
function WorldCover({ name, preview }: { name: string; preview: WorldPreviewSummary | undefined }) {
  // A preview that is still being read gives undefined here, and one without pictures gives 0.
  // Both fall through to the globe, so the mosaic gets at least one picture.
  if (preview?.images.length) return <WorldPreviewMosaic worldName={name} images={preview.images} />
  return (
    <span className="grid place-items-center text-fg-secondary">
      <Globe size={16} />
    </span>
  )
}
