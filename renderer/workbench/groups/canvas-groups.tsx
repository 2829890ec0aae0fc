/*
 * Turns editor state into group frames: which one is active or dragged, at which level each lies,
 * whether it is dimmed and whether it can feed a connection. The `groups` prop decides which
 * frames are drawn, while the levels are worked out from all groups and windows of the document.
 * The frame of the loose selection and the connection being drawn sit in the same container, which
 * also sets the line width.
 */
import { type CSSProperties, useMemo } from 'react'
import { getConnectionGeometry } from '#canvas/connection-geometry'
import type { CanvasGroup } from '#schema/canvas/canvas-document'
import { useI18n } from '../../foundation/texts/i18n'
import { selectRaisedWindowIds } from '../editor/editor-selectors'
import { resolveCanvasStacking } from '../viewport/canvas-stacking'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { getGroupConnectionStartPoint, getLooseSelectionBounds } from '../editor/editor-selectors'
import { CanvasGroupFrame } from './canvas-group-frame'
import { CanvasLooseSelectionFrame } from './canvas-loose-selection-frame'
import { listGroupVideos } from './group-videos'
import { litScope } from '../production-focus/production-focus'

/** The frames of the groups that the render plan names, and of the loose selection. */
export function CanvasGroups({ groups }: { groups: readonly CanvasGroup[] }) {
  const editor = useCanvasEditor()
  const { t } = useI18n()
  const state = useEditorState(({ document, selectedGroupId, draggingGroupId, looseSelectionDragging, connectingFromGroupId }) => ({
    ...{ windows: document.windows, allGroups: document.groups },
    ...{ selectedGroupId, draggingGroupId, looseSelectionDragging, connectingFromGroupId },
  }))
  const raisedWindowIds = useEditorState(selectRaisedWindowIds)
  const looseBounds = useEditorState(getLooseSelectionBounds)
  // Undefined means that no scope is lit, and then no group is dimmed.
  const scope = litScope.useValue()
  // The frame line is 1.5px wide at zoom 1 and above. At zoom 0.5 it becomes 1.5 / 0.5 = 3px in
  // the canvas's own units, so that it does not thin out as the canvas shrinks.
  const zoom = useEditorState((all) => all.document.viewport.zoom)
  const { windows, allGroups, selectedGroupId, draggingGroupId } = state
  // Levels depend on the whole document and not only on the groups drawn, so a frame keeps its
  // level when others leave the `groups` prop.
  const stacking = useMemo(
    () => resolveCanvasStacking({ windows, groups: allGroups }, raisedWindowIds),
    [windows, allGroups, raisedWindowIds],
  )

  // Frames are looked for most where the canvas is small.
  const style = { '--group-line': `${1.5 / Math.min(1, zoom)}px` } as CSSProperties
  return (
    <div className="contents" style={style}>
      {groups.map((group) => {
        // Only the selected group gets a raised ground and the level of the active outline. The
        // others take their level from the map, or 0 if it has no entry for them.
        const active = group.id === selectedGroupId
        return (
          <CanvasGroupFrame
            key={group.id}
            group={group}
            active={active}
            dragging={group.id === draggingGroupId}
            raisedBackdropZIndex={active ? stacking.backdropZIndex : undefined}
            visualZIndex={active ? stacking.activeOutlineZIndex : (stacking.groupZIndexes.get(group.id) ?? 0)}
            productionScopeDimmed={scope !== undefined && !scope.groupIds.has(group.id)}
            connectable={listGroupVideos(group, windows).length > 0}
            isConnectingSource={group.id === state.connectingFromGroupId}
            connectOutputLabel={t('canvas.groups.connectOutput')}
            onStartDrag={editor.startGroupDrag}
            onStartConnection={editor.startGroupConnection}
          />
        )
      })}
      {looseBounds && (
        <CanvasLooseSelectionFrame
          bounds={looseBounds}
          dragging={state.looseSelectionDragging}
          visualZIndex={stacking.activeOutlineZIndex}
          onStartDrag={editor.startLooseSelectionDrag}
        />
      )}
      <GroupDraftConnection />
    </div>
  )
}

/** The connection that is being drawn from a group. */
function GroupDraftConnection() {
  const start = useEditorState(getGroupConnectionStartPoint)
  const end = useEditorState((state) => state.connectionDraftPoint)
  // Both points are needed, so nothing is drawn until the draft has an end point.
  if (!start || !end) return null
  return (
    <svg className="canvas-connections" width="1" height="1" role="presentation">
      <path className="connection-draft-path" d={getConnectionGeometry(start, end).path} />
    </svg>
  )
}
