/*
 * Connects the bars around the canvas to the editor. Toolbar and Navigation each select the state
 * they need and pass it down as plain props, while their callbacks write back through editor.set
 * or the editor's own actions. No copy of the open panels or the tool mode is kept here, so a
 * change made elsewhere in the editor shows in the bars as well.
 */
import { useMemo, useState } from 'react'
import { useI18n } from '../../foundation/texts/i18n'
import { focusNode } from '../keyboard/node-steps'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { assistantTriggerSlot } from '../features/assistant-slots'
import { CanvasNavigationChrome } from '../navigation/canvas-navigation-chrome'
import { createMapNodesSelector } from '../navigation/map-nodes'
import { WorkbenchToolbar } from './workbench-toolbar'
import { litScope, productionFocusActions } from '../production-focus/production-focus'
import { ProductionFocusControls } from '../production-focus/production-focus-controls'

/** The bars around the canvas. */
export function CanvasControls() {
  return (
    <>
      <Toolbar />
      <Navigation />
      <ProductionFocusControls />
    </>
  )
}

function Toolbar() {
  const editor = useCanvasEditor()
  const { t } = useI18n()
  const modules = useEditorState((state) => state.moduleDefinitions)
  const { canUndo, canRedo } = useEditorState((state) => state.historyState)
  // The confirmation is shared between scopes, so the toolbar shows it as open only when the scope
  // is the canvas. isOneGroup holds when some group has as many members as there are nodes: with 3
  // nodes and a group of 3, arranging is not offered, while a group of 2 leaves it available.
  const state = useEditorState((all) => ({
    modulePickerOpen: all.modulePickerOpen,
    toolMode: all.canvasToolMode,
    shortcutsOpen: all.shortcutsOpen,
    nodeCount: all.document.windows.length,
    smartArrangeOpen: all.smartLayoutConfirmOpen && all.smartLayoutScope === 'canvas',
    // A group moves as a whole.
    isOneGroup: all.document.groups.some(({ windowIds }) => windowIds.length === all.document.windows.length),
  }))
  return (
    <WorkbenchToolbar
      assistantTrigger={assistantTriggerSlot.of(editor)}
      modules={modules}
      modulePickerOpen={state.modulePickerOpen}
      onModulePickerOpenChange={(modulePickerOpen) => editor.set({ modulePickerOpen })}
      toolMode={state.toolMode}
      onToolModeChange={(canvasToolMode) => editor.set({ canvasToolMode })}
      shortcutsOpen={state.shortcutsOpen}
      onShortcutsOpenChange={(shortcutsOpen) => editor.set({ shortcutsOpen })}
      onCreateModule={(definition) => {
        // Any falsy result means that nothing was created, and the picker stays open for another
        // choice. The context menu differs here: it stays only on a strict false.
        if (!editor.createModuleFromMenu(definition)) return
        // A text takes the focus itself. The picker would lie over any other new node.
        const { editingTextWindowId, selectedWindowId } = editor.get()
        if (editingTextWindowId !== null) return
        editor.set({ modulePickerOpen: false })
        // Waits for the next frame, so that the new node can be drawn and the picker closed before
        // the focus moves. Without a selected node the focus is left where it is.
        if (selectedWindowId) requestAnimationFrame(() => focusNode(editor, selectedWindowId))
      }}
      onUpload={() => void editor.requestCanvasUpload()}
      onPaste={() => void editor.requestCanvasPaste()}
      canUndo={canUndo}
      canRedo={canRedo}
      onUndo={editor.undo}
      onRedo={editor.redo}
      canSmartArrange={state.nodeCount > 1 && !state.isOneGroup}
      smartArrangeOpen={state.smartArrangeOpen}
      smartArrangeNodeCount={state.nodeCount}
      onSmartArrange={() => editor.requestSmartLayout('canvas')}
      onSmartArrangeOpenChange={(smartLayoutConfirmOpen) => editor.set({ smartLayoutConfirmOpen })}
      onSmartArrangeConfirm={editor.confirmSmartLayout}
      labels={{
        openTools: t('canvas.toolbar.openTools'),
        toolToggle: t('canvas.toolbar.toolToggle'),
        selectTool: t('canvas.toolbar.selectTool'),
        panTool: t('canvas.toolbar.panTool'),
        undo: t('canvas.toolbar.undo'),
        redo: t('canvas.toolbar.redo'),
        smartArrange: t('canvas.toolbar.smartArrange'),
        shortcuts: t('canvas.toolbar.shortcuts'),
        shortcutAlternative: t('canvas.toolbar.shortcutAlternative'),
      }}
    />
  )
}

/**
 * Feeds the minimap, the zoom and the grid switch. The viewport comes from the document, and moves
 * go back through updateViewport and setZoom.
 */
function Navigation() {
  const editor = useCanvasEditor()
  const { t } = useI18n()
  const state = useEditorState(({ document, viewportSize, snapToGridEnabled }) => ({
    ...{ viewport: document.viewport, viewportSize, snapToGridEnabled },
  }))
  // useState calls the factory once and keeps the selector it returns for the life of this
  // component. Calling the factory in the render would make a new selector each time and lose
  // anything it remembers between calls.
  const [selectMapNodes] = useState(createMapNodesSelector)
  const mapNodes = useEditorState(selectMapNodes)
  // The labels stay the same object until t changes, so a moving viewport does not hand new labels
  // to the navigation.
  const labels = useMemo(
    () => ({
      minimapNavigate: t('canvas.toolbar.minimapNavigate'),
      hideMinimap: t('canvas.toolbar.hideMinimap'),
      showMinimap: t('canvas.toolbar.showMinimap'),
      enableSnapToGrid: t('canvas.toolbar.enableSnapToGrid'),
      disableSnapToGrid: t('canvas.toolbar.disableSnapToGrid'),
      zoom: t('canvas.toolbar.zoom'),
    }),
    [t],
  )
  // Without a lit scope productionScopeWindowIds is undefined, and the navigation is given no
  // nodes to single out.
  const scope = litScope.useValue()
  return (
    <CanvasNavigationChrome
      navigationRef={editor.canvasNavigationRef}
      windows={mapNodes}
      viewport={state.viewport}
      viewportSize={state.viewportSize}
      onViewportChange={editor.updateViewport}
      onZoomChange={editor.setZoom}
      snapToGridEnabled={state.snapToGridEnabled}
      onToggleSnapToGrid={editor.toggleSnapToGrid}
      productionScopeWindowIds={scope?.windowIds}
      onProductionHoverChange={productionFocusActions(editor).handleProductionHoverChange}
      labels={labels}
    />
  )
}
