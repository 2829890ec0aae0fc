import { useMemo } from 'react'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { worldAccessSlot } from '../features/workbench-slots'

/** What the menus offer. Assets of worlds need the dialog in which they are chosen. */
export function useCreatableModules() {
  const hasWorldDialogs = worldAccessSlot.of(useCanvasEditor()) !== undefined
  const modules = useEditorState((state) => state.moduleDefinitions)
  return useMemo(() => (hasWorldDialogs ? modules : modules.filter(({ type }) => type !== 'world-asset')), [modules, hasWorldDialogs])
}
