import { hasAllShotVideos } from '#interface-rules/script-videos/batch-completion'
import { NodeBottomPanel } from '../../generation-panel'
import { NodeTopBar } from '../../node-bar/node-top-bar'
import { NodeFrameTitle } from '../../nodes/frame/node-frame-title'
import { WorkbenchNodeModule, type WorkbenchNodeModuleProps } from '../../nodes/frame/workbench-node-module'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { getSelectedWindow } from '../../workbench/editor/editor-selectors'
import { useDisplayData, useNodeDisplay } from '../../nodes/frame/use-node-display'

/** Above and below the node: it shows whole, also when it is upright. */
const SURROUNDINGS = '12rem'

/** The selected node beside the folder, with everything that it can do on the canvas. */
export function NodeInspector() {
  const editor = useCanvasEditor()
  const window = useEditorState(getSelectedWindow)
  const definition = useEditorState((state) => window && state.moduleDefinitionMap.get(window.type))
  const isExpanded = useEditorState((state) => state.expandedTextWindowId === window?.id)
  const inputConnectionCount = useEditorState(
    ({ document }) => document.connections.filter(({ toWindowId }) => toWindowId === window?.id).length,
  )
  const hasShotVideos = useEditorState(({ document }) => Boolean(window && hasAllShotVideos(document.windows, window)))
  if (!window || !definition) return null
  const { id, type, title, data, width, height } = window
  return (
    <div
      key={id}
      data-folder-node-inspector=""
      className="mx-auto grid gap-3 p-4"
      style={{ maxWidth: `calc(${width / height} * (100dvh - ${SURROUNDINGS}) + 2rem)` }}
    >
      <NodeFrameTitle
        window={window}
        onRename={editor.renameWindow}
        onValidateRename={editor.validateWindowName}
        onInvalidRename={editor.warnDuplicateWindowName}
      />
      <NodeTopBar inline {...{ id, type, title, data }} />
      <div data-canvas-window="" data-node-id={id} style={{ aspectRatio: `${width} / ${height}` }}>
        <InspectedCard
          window={window}
          definition={definition}
          selected
          editing={type === 'text-editor'}
          textEditorExpanded={isExpanded}
          inputConnectionCount={inputConnectionCount}
          hasAllShotVideos={hasShotVideos}
          mediaActive
          mediaDetail="preview"
        />
      </div>
      <NodeBottomPanel />
    </div>
  )
}

function InspectedCard(props: Omit<WorkbenchNodeModuleProps, 'data'>) {
  const displayOf = useNodeDisplay()
  return <WorkbenchNodeModule {...props} data={useDisplayData(props.window, displayOf(props.window))} />
}
