import { useEffect, useRef } from 'react'
import type { AssistantConversation } from '#schema/records/assistant-conversation'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { productionFocusActions } from '../../workbench/production-focus/production-focus'
import { useAssistantDockState } from './dock-state'
import { listAssistantCanvasTargets, resolveAssistantCanvasTarget } from './follow-target'

/** Takes the canvas to each node that the assistant turns to, and in the end to all that it has made or changed, until the user takes over. */
export function useAssistantCanvasFollow(state: AssistantConversation | null | undefined): void {
  const editor = useCanvasEditor()
  const isFollowing = useAssistantDockState(({ allowed, following }) => allowed && following)
  const followed = isFollowing && state && !state.restored ? state : undefined
  const movedTo = useRef<string>(undefined)

  useEffect(() => {
    const { followAssistant } = productionFocusActions(editor)
    if (followed?.status !== 'running') {
      followAssistant(null)
      if (followed && movedTo.current) editor.revealWindows(listAssistantCanvasTargets(followed, editor.documentRef.current.windows))
      movedTo.current = undefined
      return
    }
    const follow = () => {
      const windowId = resolveAssistantCanvasTarget(followed, editor.documentRef.current.windows)
      if (windowId === undefined || windowId === movedTo.current) return
      movedTo.current = windowId
      followAssistant(windowId)
    }
    follow()
    // A receipt can arrive before its node.
    return editor.store.subscribe(({ document }, before) => {
      if (document.windows !== before.document.windows) follow()
    })
  }, [editor, followed])
}
