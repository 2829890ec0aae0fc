import { useEffect, useState } from 'react'
import { indexWindows } from '#schema/canvas/canvas-index'
import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import { asNode } from '#schema/canvas/node-data'
import { canGenerateScriptNode } from '#interface-rules/canvas/is-canvas-node-workflow-active'
import { resolveScriptGenerationSelection } from '#interface-rules/script-prompts/index'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { writtenScripts, writtenScriptSlot } from '../../workbench/features/script-generation-slots'

/** The whole story goes with the question, and can be a novel. */
const TYPING_PAUSE_MS = 400

/** Whether the user's credits have paid already for the script that the node would order. */
export function useWrittenScript(windowId: string | undefined): boolean {
  const editor = useCanvasEditor()
  const order = useEditorState(({ document, generationModeDefault, activeWorld, locale }) => {
    const node = asNode(windowId === undefined ? undefined : indexWindows(document.windows).get(windowId), 'script')
    const sources = getScriptSourceRefs(node, document)
    if (!node || !canGenerateScriptNode(node.data, sources)) return undefined
    const { generationMode } = resolveScriptGenerationSelection(node.data, generationModeDefault)
    const story = sources.map(({ title, text }) => `${title}\n${text}`).join('\n')
    return generationMode === 'cloud' ? { windowId: node.id, data: node.data, story, style: activeWorld?.world.style, locale } : undefined
  })
  const [written, setWritten] = useState<typeof order>()
  useEffect(() => {
    if (!order) return undefined
    const shown = writtenScripts(editor)
    // Whoever orders before the answer has seen the price of a new one.
    shown.delete(order.windowId)
    let isAsked = true
    const timer = setTimeout(async () => {
      const isWritten = await writtenScriptSlot.of(editor)?.(order.windowId)
      if (!isAsked) return
      if (isWritten) shown.add(order.windowId)
      setWritten(isWritten ? order : undefined)
    }, TYPING_PAUSE_MS)
    return () => {
      isAsked = false
      clearTimeout(timer)
    }
  }, [editor, order])
  return order !== undefined && written === order
}
