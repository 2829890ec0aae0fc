import { type RefObject, useMemo, useRef, useState } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import {
  buildManualReferenceMentionOptions,
  type CanvasGraph,
  getNodeInputReferences,
  type NodeReferenceItem,
  readNodeUploads,
} from '#schema/canvas/generation-inputs/index'
import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import { type AssetMentionInsertionHandle, buildCanvasReferenceMentionOptions, buildWorldAssetMentionOptions } from '../../asset-controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useLasting } from '../../foundation/use-lasting'
import { useEditorState } from '../../workbench/editor/editor-context'
import { useAutomaticWrite } from '../use-automatic-write'
import { repairLegacyInternalImageMention } from './prompt-rules'

/** A node's prompt with what it can draw on. */
export interface NodePrompt {
  windowId: string
  text: string
  options: readonly AssetMentionOption[]
  graph: CanvasGraph
  /** The connected nodes. */
  inputs: readonly NodeReferenceItem[]
  fieldRef: RefObject<AssetMentionInsertionHandle | null>
}

export function useNodePrompt(node: CanvasWindow): NodePrompt {
  const { t } = useI18n()
  const windows = useEditorState((state) => state.document.windows)
  const connections = useEditorState((state) => state.document.connections)
  const world = useEditorState((state) => state.activeWorld)
  const graph = useMemo(() => ({ windows, connections }), [windows, connections])
  const inputs = useMemo(() => getNodeInputReferences(node, graph), [node, graph])
  const worldOptions = useMemo(() => buildWorldAssetMentionOptions(world, t), [world, t])
  const uploads = useLasting(buildManualReferenceMentionOptions(readNodeUploads(node.data), t('canvas.references.uploaded')))
  const surroundings = useSurroundings(windows, node)
  const { id: targetWindowId, type: targetWindowType } = node
  const references = useLasting(
    useMemo(
      () => buildCanvasReferenceMentionOptions({ windows: surroundings, targetWindowId, targetWindowType, worldOptions, t }),
      [surroundings, targetWindowId, targetWindowType, worldOptions, t],
    ),
  )
  const options = useMemo(() => [...uploads, ...references], [uploads, references])
  const stored = typeof node.data.prompt === 'string' ? node.data.prompt : ''
  const text = repairLegacyInternalImageMention(stored, options, inputs)
  useAutomaticWrite(node, text === stored ? undefined : { prompt: text })
  return { windowId: node.id, text, options, graph, inputs, fieldRef: useRef(null) }
}

/** The same list while only the node itself changes, as it does with each typed letter. No prompt can mention its own node. */
function useSurroundings(windows: readonly CanvasWindow[], { id, type }: CanvasWindow): readonly CanvasWindow[] {
  const [known, setKnown] = useState(windows)
  // A script's own assets can be mentioned in its prompt.
  const isItself = (window: CanvasWindow, place: number) => type !== 'script' && window.id === id && known[place]?.id === id
  const isSame = known.length === windows.length && windows.every((window, place) => window === known[place] || isItself(window, place))
  if (isSame) return known
  setKnown(windows)
  return windows
}
