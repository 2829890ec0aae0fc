import { resolveTargetWindowIds } from '#interface-rules/layout/smart-layout/layout-units'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { getActiveGroupPanelBounds, getSelectedGroup } from '../editor/editor-selectors'
import { AboveCanvasBox } from '../chrome/above-canvas-box'
import { hasSeveralItems, readSelectedCollection } from './canvas-collection'
import { CanvasGroupPanel } from './canvas-group-panel'
import { listGroupVideos } from './group-videos'
import { useGroupPackageDownload } from './use-group-package-download'

/** The panel above the selected group or the loose selection. */
export function ActiveGroupPanel() {
  const bounds = useEditorState(getActiveGroupPanelBounds)
  const groupId = useEditorState((state) => getSelectedGroup(state)?.id)
  if (!bounds) return null
  return (
    <AboveCanvasBox key={groupId} box={bounds}>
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
