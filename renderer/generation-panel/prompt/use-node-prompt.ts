/*
 * Gathers what a node's prompt field needs: the text, the mentions on offer and the connected
 * inputs. The caller supplies the graph, either the whole canvas or just the node's inputs, and
 * the mention options are built separately from the surrounding nodes, the world and the node's
 * uploads. Much of the code keeps lists identical between renders, since a new list would rebuild
 * the options and draw the panel again. Reading a prompt can also cause a write, when a legacy
 * heading had to be repaired.
 */
import { type RefObject, useMemo, useRef } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { indexInputs } from '#schema/canvas/canvas-index'
import {
  buildManualReferenceMentionOptions,
  type CanvasGraph,
  getNodeInputReferences,
  listNodeInputs,
  type NodeReferenceItem,
  readNodeUploads,
} from '#schema/canvas/generation-inputs/index'
import type { AssetMentionOption } from '#schema/prompts/mentions/asset-mentions'
import {
  type AssetMentionInsertionHandle,
  buildCanvasReferenceMentionOptions,
  buildWorldAssetMentionOptions,
  offersSameMentions,
} from '../../asset-controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useLasting } from '../../foundation/use-lasting'
import { useEditorState } from '../../workbench/editor/editor-context'
import { useAutomaticWrite } from '../use-automatic-write'
import { repairLegacyInternalImageMention } from './prompt-rules'

/** A node's prompt with what it can draw on. */
export interface NodePrompt {
  windowId: string
  /**
   * The repaired text, which can differ from the stored one until the automatic write has gone
   * through.
   */
  text: string
  options: readonly AssetMentionOption[]
  graph: CanvasGraph
  /** The connected nodes. */
  inputs: readonly NodeReferenceItem[]
  fieldRef: RefObject<AssetMentionInsertionHandle | null>
}

export function useNodePrompt(node: CanvasWindow, graph: CanvasGraph): NodePrompt {
  const { t } = useI18n()
  const world = useEditorState((state) => state.activeWorld)
  const inputs = useMemo(() => getNodeInputReferences(node, graph), [node, graph])
  const worldOptions = useMemo(() => buildWorldAssetMentionOptions(world, t), [world, t])
  const uploads = useLasting(buildManualReferenceMentionOptions(readNodeUploads(node.data), t('canvas.references.uploaded')))
  const surroundings = useSurroundings(node)
  const { id: targetWindowId, type: targetWindowType } = node
  const references = useLasting(
    useMemo(
      () => buildCanvasReferenceMentionOptions({ windows: surroundings, targetWindowId, targetWindowType, worldOptions, t }),
      [surroundings, targetWindowId, targetWindowType, worldOptions, t],
    ),
  )
  // Uploads come before canvas and world references, and code that takes the first match depends
  // on this order.
  const options = useMemo(() => [...uploads, ...references], [uploads, references])
  const stored = typeof node.data.prompt === 'string' ? node.data.prompt : ''
  const text = repairLegacyInternalImageMention(stored, options, inputs)
  // Undefined means that there is nothing to write. Once the repaired text is stored, it equals
  // what is read, and the write stops.
  useAutomaticWrite(node, text === stored ? undefined : { prompt: text })
  return { windowId: node.id, text, options, graph, inputs, fieldRef: useRef(null) }
}

/** The whole canvas, for what also asks how a node's sources came about. */
export function useCanvasGraph(): CanvasGraph {
  const windows = useEditorState((state) => state.document.windows)
  const connections = useEditorState((state) => state.document.connections)
  return useMemo(() => ({ windows, connections }), [windows, connections])
}

/** Only the node's inputs, so that nothing is drawn anew for what happens elsewhere on the canvas. */
export function useInputGraph(nodeId: string): CanvasGraph {
  // The map builds a new array on each run, even if its nodes are the same, so comparing the
  // selected lists by identity alone would not keep them steady.
  const windows = useEditorState(({ document }) => listNodeInputs(nodeId, document).map(({ source }) => source))
  const connections = useEditorState(({ document }) => indexInputs(document.connections).get(nodeId) ?? NO_CONNECTIONS)
  return useMemo(() => ({ windows, connections }), [windows, connections])
}

/**
 * One shared empty list: a literal in the selector would be a new value on each run and would
 * defeat the memo.
 */
const NO_CONNECTIONS: CanvasGraph['connections'] = []

/** The canvas's nodes: the same list for as long as the node's prompt can mention the same. */
function useSurroundings({ id, type }: CanvasWindow): readonly CanvasWindow[] {
  const { t } = useI18n()
  // `latest` is the list seen last and serves for comparison; `lasting` is the one handed out. The
  // latter can hold outdated positions or statuses, so use it only for what can be mentioned.
  const seen = useRef<Record<'latest' | 'lasting', readonly CanvasWindow[]>>(undefined)
  return useEditorState(({ document: { windows } }) => {
    const { latest, lasting } = seen.current ?? { latest: [], lasting: windows }
    // No prompt can mention its own node, but that of a script its assets.
    const isItself = (window: CanvasWindow, known: CanvasWindow) => type !== 'script' && window.id === id && known.id === id
    const offersSame = (window: CanvasWindow, place: number) => {
      // There is a known window at this place because the lengths are compared before any window
      // is.
      const known = latest[place]!
      return window === known || isItself(window, known) || offersSameMentions(window, known, place + 1, t)
    }
    // Windows are compared by place, so a changed order can count as a difference. If one of three
    // nodes moves, the other two pass by identity and only the moved one needs the closer
    // comparison.
    const isSame = windows === latest || (windows.length === latest.length && windows.every(offersSame))
    // `latest` advances even when nothing relevant changed, so the next run can again settle most
    // windows by identity.
    seen.current = { latest: windows, lasting: isSame ? lasting : windows }
    return seen.current.lasting
  })
}
