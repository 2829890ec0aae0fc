import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import { canGenerateScriptNode } from '#interface-rules/script-state/index'
import { createNodeDialogState } from '../../workbench/features/feature-state'
import { perEditor } from '../../workbench/features/per-editor'
import { worldBinding } from '../../world-library/project-world/world-binding'
import { findScriptNode } from './script-requests'
import { runScriptGeneration } from './script-run'

/** The node whose script the user has yet to give up. */
export const pendingScriptRegeneration = createNodeDialogState()

export const scriptGeneration = perEditor((editor) => {
  function findReadyNode(windowId: string) {
    const node = editor.isOpen() ? findScriptNode(editor, windowId) : undefined
    return node && canGenerateScriptNode(node.data, getScriptSourceRefs(node, editor.documentRef.current)) ? node : undefined
  }

  /** Asks for a world first when the project has none. */
  async function generateScript(windowId: string) {
    if (!findReadyNode(windowId)) return
    const { activeWorld, activeWorldLoading, project } = editor.get()
    const hasWorld = activeWorld !== null || (project.activeWorldId !== null && activeWorldLoading)
    if (!hasWorld && !(await worldBinding(editor).requestWorldSelect(windowId))) return
    const node = findReadyNode(windowId)
    if (node) await runScriptGeneration(editor, node)
  }

  function requestScriptGeneration(this: void, windowId: string) {
    if (findReadyNode(windowId)?.data.script) pendingScriptRegeneration.set(editor, { windowId })
    else void generateScript(windowId)
  }

  return {
    requestScriptGeneration,

    requestScriptGenerationFromText(this: void, textWindowId: string, text: string) {
      const windowId = editor.prepareScriptFromTextWindow(textWindowId, text)
      if (!windowId) return
      // Where the node is put, its panel would lie over the button that opens the storyboard.
      if (editor.get().projectView !== 'folder') editor.focusWindow(windowId)
      requestScriptGeneration(windowId)
    },

    confirmScriptRegeneration(this: void) {
      const pending = pendingScriptRegeneration.get(editor)
      pendingScriptRegeneration.set(editor, null)
      if (pending) void generateScript(pending.windowId)
    },
  }
})
