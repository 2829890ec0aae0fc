import type { ReactNode } from 'react'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import { resolveTargetWindowIds } from '#schema/canvas/layout/smart-layout/layout-units'
import { clamp } from '#schema/record-reading'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { getActiveGroupPanelBounds, getSelectedGroup } from '../editor/editor-selectors'
import { useDisplayedViewport } from '../viewport/use-displayed-viewport'
import { hasSeveralItems, readSelectedCollection } from './canvas-collection'
import { CanvasGroupPanel } from './canvas-group-panel'
import { listGroupVideos } from './group-videos'
import { useGroupPackageDownload } from './use-group-package-download'

/** The panel above the selected group or the loose selection. */
export function ActiveGroupPanel() {
  const bounds = useEditorState(getActiveGroupPanelBounds)
  if (!bounds) return null
  return (
    <AboveCanvasBox box={bounds}>
      <GroupActions />
    </AboveCanvasBox>
  )
}

function GroupActions() {
  const editor = useCanvasEditor()
  const download = useGroupPackageDownload()
  const state = useEditorState((all) => {
    const group = getSelectedGroup(all)
    return {
      groupId: group?.id,
      backgroundColor: group?.backgroundColor,
      hasVideos: group !== undefined && listGroupVideos(group, all.document.windows).length > 0,
      arrangeable: group ? group.windowIds.length > 1 : hasSeveralItems(readSelectedCollection(all)),
      // Nodes in groups stay where they are.
      tidiedNodeCount: resolveTargetWindowIds(all.document, { kind: 'selection', windowIds: all.selectedWindowIds }).size,
      smartArrangeOpen: all.smartLayoutConfirmOpen && all.smartLayoutScope === 'selection',
    }
  })
  const { groupId } = state
  return (
    <CanvasGroupPanel
      grouped={groupId !== undefined}
      arrangeable={state.arrangeable}
      backgroundColor={state.backgroundColor}
      packageItemCount={download.itemCount}
      packageDownloading={download.isDownloading}
      smartArrangeOpen={state.smartArrangeOpen}
      smartArrangeNodeCount={state.tidiedNodeCount}
      onBackgroundColorChange={editor.updateSelectedGroupBackgroundColor}
      onSmartArrange={() => editor.requestSmartLayout('selection')}
      onSmartArrangeOpenChange={(smartLayoutConfirmOpen) => editor.set({ smartLayoutConfirmOpen })}
      onSmartArrangeConfirm={editor.confirmSmartLayout}
      onArrange={editor.arrangeActiveGroup}
      onPackageDownload={() => void download.downloadSelectedGroupPackage()}
      onGroup={editor.createGroupFromSelection}
      onUngroup={editor.ungroupSelectedGroup}
      onDelete={editor.requestDeleteActiveCollection}
      onCreateComposition={state.hasVideos && groupId ? () => editor.createCompositionFromGroup(groupId) : undefined}
    />
  )
}

const GAP_PX = 12
/** Below the header of the page, with room for the panel. */
const LEAST_TOP_PX = 112
const SIDE_PX = 220

/** Follows the box, and stays in sight while any of it is. */
function AboveCanvasBox({ box, children }: { box: CanvasBox; children: ReactNode }) {
  const { x, y, zoom } = useDisplayedViewport()
  const { width, height } = useEditorState((state) => state.viewportSize)
  const [left, top] = [x + box.x * zoom, y + box.y * zoom]
  const [right, bottom] = [left + box.width * zoom, top + box.height * zoom]
  if (right < 0 || bottom < 0 || left > width || top > height) return null
  return (
    <div
      className="absolute z-50 -translate-x-1/2 -translate-y-full"
      style={{ left: clamp((left + right) / 2, SIDE_PX, Math.max(SIDE_PX, width - SIDE_PX)), top: Math.max(LEAST_TOP_PX, top - GAP_PX) }}
    >
      {children}
    </div>
  )
}
