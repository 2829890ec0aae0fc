import { createId } from '#schema/canvas/create-id'
import type { StyleSelection } from '#interface-rules/styles/style-world'
import { localizeUserError } from '../../foundation/errors'
import { appToast } from '../../foundation/toasts'
import { queryClient } from '../../library/query-cache'
import { localStore } from '../../library/local-store'
import { getStoredWorld } from '../../library/worlds/stored-worlds'
import { invalidateWorld, showWorldBundle } from '../../library/worlds/world-cache'
import { createFeatureState } from '../../workbench/features/feature-state'
import { perEditor } from '../../workbench/features/per-editor'
import { untilWorldIsShown, worldDraftActions } from '../../workbench/node-actions/world-draft-actions'
import { ensureScriptStyleWorld } from './ensure-script-style-world'

/** The open question for a world. Its dialogs take turns by `step`. */
export interface WorldBindingFlow {
  id: string
  scriptWindowId: string | undefined
  step: 'world' | 'preset' | 'custom'
  /** What the user has typed for a new world. */
  worldName?: string
  creating?: boolean
}

export const worldBindingFlow = createFeatureState<WorldBindingFlow | null>(null)

export const worldBinding = perEditor((editor) => {
  let answer: ((bound: boolean) => void) | undefined
  const current = () => worldBindingFlow.get(editor)

  function change(patch: Partial<WorldBindingFlow>) {
    const flow = current()
    if (flow) worldBindingFlow.set(editor, { ...flow, ...patch })
  }

  function finishWorldBinding(bound: boolean) {
    worldBindingFlow.set(editor, null)
    answer?.(bound)
    answer = undefined
  }

  /** A question that was asked meanwhile stays open. */
  async function bind(flow: WorldBindingFlow | null, worldId: string) {
    if (!editor.isOpen()) return
    await worldDraftActions(editor).bindWorldAndAdoptProjectDrafts(worldId)
    await untilWorldIsShown(editor, worldId)
    if (current()?.id === flow?.id) finishWorldBinding(true)
  }

  /** A project of an account works with the account's own copy of a world that all users of this computer share. */
  async function bringAlong(worldId: string) {
    const bundle = await getStoredWorld(worldId)
    const isElsewhere = bundle && bundle.world.workspaceId !== editor.get().project.workspaceId
    return isElsewhere ? ((await localStore()?.copyWorldToAccount(worldId)) ?? bundle) : bundle
  }

  return {
    finishWorldBinding,

    /** True once the editor's `activeWorld` is the chosen one. A script node that asks again gets the world that was made for it. */
    requestWorldSelect(scriptWindowId?: string): Promise<boolean> {
      finishWorldBinding(false)
      worldBindingFlow.set(editor, { id: createId('world-binding'), scriptWindowId, step: 'world' })
      return new Promise((resolve) => {
        answer = resolve
      })
    },

    /** Rejects when it fails, and the question stays. */
    async bindExistingWorld(this: void, worldId: string) {
      const flow = current()
      const world = await bringAlong(worldId)
      if (world) showWorldBundle(queryClient, world)
      else invalidateWorld(queryClient, worldId)
      await bind(flow, world?.world.id ?? worldId)
    },

    nameNewWorld: (worldName: string) => change({ worldName, step: 'preset' }),

    showStep(step: WorldBindingFlow['step']) {
      if (!current()?.creating) change({ step })
    },

    cancel(this: void) {
      if (!current()?.creating) finishWorldBinding(false)
    },

    async createStyledWorld(style: StyleSelection): Promise<boolean> {
      const flow = current()
      if (!flow?.worldName || flow.creating) return false
      const { id: projectId, workspaceId } = editor.get().project
      const { id: bindingRequestId, scriptWindowId, worldName: worldNameBase } = flow
      change({ creating: true })
      try {
        const bundle = await ensureScriptStyleWorld({ projectId, workspaceId, scriptWindowId, bindingRequestId, worldNameBase, style })
        showWorldBundle(queryClient, bundle)
        await bind(flow, bundle.world.id)
        return true
      } catch (error) {
        console.error('Script World creation failed.', error)
        if (editor.isOpen()) appToast.errorFrom(error, localizeUserError(error, editor.get().t, 'common.errors.requestFailed'))
        return false
      } finally {
        change({ creating: false })
      }
    },
  }
})
