import { useEffect, useRef } from 'react'
import type { AssistantConversation } from '#schema/records/assistant-conversation'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { productionFocusActions } from '../../workbench/production-focus/production-focus'
import { useAssistantDockState } from './dock-state'
import { resolveAssistantCanvasTarget } from './follow-target'

/** Takes the canvas to each node that the assistant turns to. The last one stays lit until the user takes over, or closes the panel of work that is done. */
export function useAssistantCanvasFollow(state: AssistantConversation | null | undefined): void {
  const editor = useCanvasEditor()
  const isFollowing = useAssistantDockState(({ allowed, following }) => allowed && following)
  const followed = isFollowing && state && !state.restored ? state : undefined
  const isOpen = useAssistantDockState(({ open }) => open)
  const isWatched = isOpen || state?.status === 'running'
  const movedTo = useRef<string>(undefined)

  useEffect(() => {
    const { followAssistant } = productionFocusActions(editor)
    if (!followed) {
      movedTo.current = undefined
      followAssistant(null)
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

  useEffect(() => {
    if (!isWatched) productionFocusActions(editor).followAssistant(null)
  }, [editor, isWatched])
}
