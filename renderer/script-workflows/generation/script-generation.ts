/*
 * Decides whether a script node may be generated and starts the run. A node that already has a
 * script is only noted in `pendingScriptRegeneration` until the user confirms; any other goes
 * straight to `generateScript`. There the node, the text provider and the World are checked in
 * this order before `runScriptGeneration` takes over.
 */
import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import { canGenerateScriptNode } from '#interface-rules/script-state/index'
import { appToast } from '../../foundation/toasts'
import { isConfiguredFor } from '../../generation-controls'
import { createNodeDialogState } from '../../workbench/features/feature-state'
import { perEditor } from '../../workbench/features/per-editor'
import { worldBinding } from '../../world-library/project-world/world-binding'
import { describeScriptModel, findScriptNode } from './script-requests'
import { runScriptGeneration } from './script-run'

/** The node whose script the user has yet to give up. */
export const pendingScriptRegeneration = createNodeDialogState()

async function lacksTextProvider(): Promise<boolean> {
  const byok = window.tovan?.byok
  const routing = await byok?.getRouting()
  const provider = routing && (await byok?.getProvider(routing.text, 'text'))
  // Without the bridge `provider` is undefined and the answer is false: not knowing a provider
  // doesn't stop an order.
  return provider !== undefined && !isConfiguredFor(provider, 'text')
}

export const scriptGeneration = perEditor((editor) => {
  function findReadyNode(windowId: string) {
    const node = editor.isOpen() ? findScriptNode(editor, windowId) : undefined
    return node && canGenerateScriptNode(node.data, getScriptSourceRefs(node, editor.documentRef.current)) ? node : undefined
  }

  /** Asks for a world first when the project has none, unless nobody could write the script then. */
  async function generateScript(windowId: string) {
    const asked = findReadyNode(windowId)
    if (!asked) return
    // Only local runs need a provider of the user's own. A lookup that fails counts as no lack, so
    // the order goes on.
    if (describeScriptModel(editor, asked.data).generationMode === 'local_byok' && (await lacksTextProvider().catch(() => false))) {
      appToast.error(editor.get().t('canvas.prompt.errors.providerConfigMissing'))
      return
    }
    const { activeWorld, activeWorldLoading, project } = editor.get()
    // A World that is still loading counts as present, or the user would be asked to choose one
    // the project already has.
    const hasWorld = activeWorld !== null || (project.activeWorldId !== null && activeWorldLoading)
    if (!hasWorld && !(await worldBinding(editor).requestWorldSelect(windowId))) return
    // Looked up again, since the node may have been deleted or changed, or the project closed,
    // during the waits above.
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
      // Cleared before the run starts, so a second confirmation finds nothing to order.
      pendingScriptRegeneration.set(editor, null)
      if (pending) void generateScript(pending.windowId)
    },
  }
})
