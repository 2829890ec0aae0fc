import { Globe } from 'lucide-react'
import { useMemo } from 'react'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { getWorldPreviewSummary } from '../../library/worlds/world-preview'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { CanvasChromeBar } from './canvas-chrome-bar'
import { ProjectWorldChrome } from './project-world-chrome'
import { ToolbarTooltip } from './toolbar-tooltip'

export interface WorldAccess {
  /**
   * Lets the user choose a world for the project; true when one was bound. A build without it has no dialogs for worlds, and
   * nothing on the canvas leads there.
   */
  onRequestWorldSelect?: () => Promise<boolean>
}

/** The world of the open project, or the way to one. */
export function WorldControls({ className }: { className?: string }) {
  const { t } = useI18n()
  const { onRequestWorldSelect, set } = useCanvasEditor()
  const isBound = useEditorState((state) => state.project.activeWorldId !== null)
  const world = useEditorState((state) => state.activeWorld)
  const preview = useMemo(() => (world ? getWorldPreviewSummary(world) : undefined), [world])
  if (!onRequestWorldSelect) return null
  const label = t('worlds.binding.title')
  return (
    <CanvasChromeBar className={className}>
      {isBound ? (
        <ProjectWorldChrome
          worldName={world?.world.name ?? ''}
          worldPreview={preview}
          onOpenWorldDialog={() => set({ worldAssetsDialogOpen: true })}
        />
      ) : (
        <ToolbarTooltip label={label}>
          <Button type="button" variant="ghost" size="icon" aria-label={label} onClick={() => void onRequestWorldSelect()}>
            <Globe size={16} />
          </Button>
        </ToolbarTooltip>
      )}
    </CanvasChromeBar>
  )
}
