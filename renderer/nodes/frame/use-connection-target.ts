import { useState } from 'react'
import type { ConnectionTargetState } from '#canvas/index'
import { getCanvasConnectionCandidateMessage, resolveCanvasConnectionCandidate } from '#interface-rules/canvas/connection-rules'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { getNodeDisplayName } from './node-frame-names'

interface ConnectionTarget {
  connectionTargetState?: ConnectionTargetState
  connectionTargetMessage?: string | undefined
}

/**
 * What the connection that is being drawn may do with a node, as props of its frame. It is asked only for the node under the pointer or with
 * the keyboard, because the answer takes a walk through all connections.
 */
export function useConnectionTarget(editor: CanvasEditor, windowId: string, isConnecting: boolean) {
  const [isReached, setReached] = useState(false)
  const reach = isConnecting ? () => setReached(true) : undefined
  const leave = isReached ? () => setReached(false) : undefined
  return {
    ...(isConnecting && isReached && resolveConnectionTarget(editor, windowId)),
    onPointerEnter: reach,
    onPointerLeave: leave,
    onFocus: reach,
    onBlur: leave,
  }
}

function resolveConnectionTarget({ get, documentRef }: CanvasEditor, windowId: string): ConnectionTarget {
  const { connectingFromWindowId, connectingToWindowId, connectingFromGroupId, t } = get()
  const document = documentRef.current
  // A group's videos go into a film and nowhere else.
  if (connectingFromGroupId) {
    const isFilm = document.windows.some(({ id, type }) => id === windowId && type === 'composition')
    if (isFilm) return { connectionTargetState: 'allowed' }
    return { connectionTargetState: 'invalid', connectionTargetMessage: t('canvas.connections.invalidType') }
  }
  const anchorWindowId = connectingFromWindowId ?? connectingToWindowId
  if (!anchorWindowId) return {}
  const direction = connectingFromWindowId ? 'outgoing' : 'incoming'
  const candidate = resolveCanvasConnectionCandidate({ document, anchorWindowId, candidateWindowId: windowId, direction })
  const message = getCanvasConnectionCandidateMessage(candidate, document, t, (window) => getNodeDisplayName(window, t))
  return { connectionTargetState: candidate.status, connectionTargetMessage: message }
}
