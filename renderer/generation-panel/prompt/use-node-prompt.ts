import { type RefObject, useMemo, useRef } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import {
  buildManualReferenceMentionOptions,
  type CanvasGraph,
  getNodeInputReferences,
  type NodeReferenceItem,
  readNodeUploads,
} from '#schema/canvas/generation-inputs/index'
import type { AssetMentionOption } from '#schema/prompts/asset-mentions'
import { type AssetMentionInsertionHandle, buildCanvasReferenceMentionOptions, buildWorldAssetMentionOptions } from '../../asset-controls'
import { useI18n } from '../../foundation/texts/i18n'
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
  const options = useMemo(
    () => [
      ...buildManualReferenceMentionOptions(readNodeUploads(node.data), t('canvas.references.uploaded')),
      ...buildCanvasReferenceMentionOptions({ windows, targetWindowId: node.id, targetWindowType: node.type, worldOptions, t }),
    ],
    [node, windows, worldOptions, t],
  )
  const stored = typeof node.data.prompt === 'string' ? node.data.prompt : ''
  const text = repairLegacyInternalImageMention(stored, options, inputs)
  useAutomaticWrite(node, text === stored ? undefined : { prompt: text })
  return { windowId: node.id, text, options, graph, inputs, fieldRef: useRef(null) }
}
