import { useEffect, useState } from 'react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import { asNode } from '#schema/canvas/node-data'
import { canGenerateScriptNode } from '#interface-rules/canvas/is-canvas-node-workflow-active'
import { resolveScriptGenerationSelection } from '#schema/canvas/generation-selection'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { writtenScripts, writtenScriptSlot } from '../../workbench/features/script-generation-slots'

/** The whole story goes with the question, and can be a novel. */
const TYPING_PAUSE_MS = 1000

/** Whether the user's credits have paid already for the script that the node would order. */
export function useWrittenScript(windowId: string | undefined): boolean {
  const editor = useCanvasEditor()
  const order = useEditorState(({ document, generationModeDefault, activeWorld, locale }) => {
    const node = asNode(windowId === undefined ? undefined : indexWindows(document.windows).get(windowId), 'script')
    const sources = getScriptSourceRefs(node, document)
    if (!node || !canGenerateScriptNode(node.data, sources)) return undefined
    const { generationMode } = resolveScriptGenerationSelection(node.data, generationModeDefault)
    // Each text for itself: one that were put together anew would be compared letter by letter at every change of the canvas.
    const story = sources.flatMap(({ title, text }) => [title, text])
    return generationMode === 'cloud' ? [node.data, activeWorld?.world.style, locale, ...story] : undefined
  })
  const [written, setWritten] = useState<typeof order>()
  useEffect(() => {
    if (!order || windowId === undefined) return undefined
    const shown = writtenScripts(editor)
    // Whoever orders before the answer has seen the price of a new one.
    shown.delete(windowId)
    let isAsked = true
    const timer = setTimeout(async () => {
      const isWritten = await writtenScriptSlot.of(editor)?.(windowId)
      if (!isAsked) return
      if (isWritten) shown.add(windowId)
      setWritten(isWritten ? order : undefined)
    }, TYPING_PAUSE_MS)
    return () => {
      isAsked = false
      clearTimeout(timer)
    }
  }, [editor, windowId, order])
  return order !== undefined && written === order
}
