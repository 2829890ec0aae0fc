/*
 * Draws a small bar for the project's world in one of three states. Without an `activeWorldId` it
 * offers a button to choose a world; with an id but no `activeWorld` it shows a disabled style
 * card beside the world's button; with both, the style control works on the world that was read.
 * The ways to choose and to open come from `worldAccessSlot`, and while that is empty nothing is
 * drawn.
 */
import { Globe } from 'lucide-react'
import { useMemo } from 'react'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { getWorldPreviewSummary } from '../../library/worlds/world-preview'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { CanvasChromeBar } from './canvas-chrome-bar'
import { ProjectWorldChrome } from './project-world-chrome'
import { ToolbarTooltip } from './toolbar-tooltip'
import { useWorldEdits } from '../editing/use-world-edits'
import { worldAccessSlot } from '../features/workbench-slots'
import { WorldStyleBindingCard, WorldStyleBindingControl } from '../../asset-controls'
import { worldStyleControlRef } from './world-style-control-ref'

const TILE = 'size-(--control-md)'

/** The world of the open project, or the way to one. */
export function WorldControls({ className }: { className?: string }) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const worlds = worldAccessSlot.of(editor)
  // Kept apart from `world`, since the id can be there before the world has been read.
  const isBound = useEditorState((state) => state.project.activeWorldId !== null)
  const world = useEditorState((state) => state.activeWorld)
  // Hooks can't be skipped, so this one runs without a world too; its result is used only when
  // there is one.
  const editStyle = useWorldEdits(world?.world.id ?? '')
  const preview = useMemo(() => (world ? getWorldPreviewSummary(world) : undefined), [world])
  // Has to stay below the hooks: returning above them would change their number once the slot is
  // filled, which React forbids.
  if (!worlds) return null
  const label = t('worlds.binding.title')
  return (
    <CanvasChromeBar className={className}>
      {world && <WorldStyleBindingControl ref={worldStyleControlRef(editor)} bundle={world} editWorld={editStyle} className={TILE} />}
      {isBound && !world && <WorldStyleBindingCard disabled className={TILE} />}
      {isBound ? (
        <ProjectWorldChrome worldName={world?.world.name} worldPreview={preview} onOpenWorldDialog={worlds.openWorldAssets} />
      ) : (
        <ToolbarTooltip label={label}>
          <Button type="button" variant="ghost" size="icon" aria-label={label} onClick={() => void worlds.requestWorldSelect()}>
            <Globe size={16} />
          </Button>
        </ToolbarTooltip>
      )}
    </CanvasChromeBar>
  )
}
