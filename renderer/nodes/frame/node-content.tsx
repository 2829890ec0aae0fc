/*
 * Decides for each node whether its full module or a light summary card is drawn. `NodeContent`
 * weighs the render detail against `keepsModule`, which holds back nodes that would lose something
 * by the switch. `NodeSummary` then picks the card by node type and wires its actions to the
 * editor. The result is memoised with `isSameCard`, so a node that merely moves is not drawn
 * again.
 */
import { memo } from 'react'
import { visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { getShownNodeType, getWorkbenchNodeDefinition } from '../../workbench/node-types/node-definitions'
import type { CanvasRenderDetail } from '../../workbench/viewport/canvas-render-plan'
import { CanvasNodeCard, CanvasNodeCenterIcon } from '../cards/canvas-node-card'
import {
  ImageGenerationSummaryCard,
  TextEditorSummaryCard,
  VideoGenerationSummaryCard,
  WorldAssetSummaryCard,
} from '../cards/summary-cards'
import { shouldRenderCanvasMediaModule } from '../media/canvas-media-placeholder'
import { nodeNotes } from '../media/node-notes'
import { isCanvasNodeWorkflowActive } from '#interface-rules/canvas/is-canvas-node-workflow-active'
import { ScriptCard } from '../script/script-card'
import { isSameCard } from './is-same-card'
import { WorkbenchNodeModule, type WorkbenchNodeModuleProps } from './workbench-node-module'
import { CompositionCard } from '../modules/composition-module'
import { DirectorStageSummaryCard } from '../cards/director-stage-card'
import { AudioSummaryCard } from '../cards/audio-faces'

interface NodeContentProps extends Omit<WorkbenchNodeModuleProps, 'mediaDetail'> {
  renderDetail: CanvasRenderDetail
  mediaVisible: boolean
}

/** The node's whole card, or a light one while the canvas is seen from far away. */
export const NodeContent = memo(function NodeContent({ renderDetail, mediaVisible, ...module }: NodeContentProps) {
  // `isSameCard` ignores the position, so `window` may hold an old `x` and `y` here. Nothing drawn
  // below may depend on them.
  const { window, data, mediaActive } = module
  // A type without a definition has no icon for a summary, so it goes to the module at every
  // distance.
  const isSummary = renderDetail === 'summary' && getWorkbenchNodeDefinition(window.type) !== undefined
  if (isSummary && !keepsModule({ type: window.type, data, renderDetail, mediaVisible, mediaActive })) {
    return (
      <NodeSummary
        inputConnectionCount={module.inputConnectionCount}
        hasAllShotVideos={module.hasAllShotVideos}
        windowId={window.id}
        type={window.type}
        data={data}
        active={mediaActive}
        visible={mediaVisible}
      />
    )
  }
  // A module kept despite the summary detail gets thumbnails too, since only `full` asks for
  // previews.
  return <WorkbenchNodeModule {...module} mediaDetail={renderDetail === 'full' ? 'preview' : 'thumbnail'} />
}, isSameCard)

/** Pictures in sight and those that failed, empty media cards and running work stay as they are. */
function keepsModule(node: {
  type: string
  data: JsonRecord
  renderDetail: CanvasRenderDetail
  mediaVisible: boolean
  mediaActive: boolean
}): boolean {
  const { type, data } = node
  // Holds just for image nodes in sight. An image node with neither a picture nor a failure goes
  // on to the next test.
  if (type === 'image-generation' && node.mediaVisible && (visibleImageGenerationUrl(data) || data.status === 'failed')) return true
  if ((type === 'image-generation' || type === 'video-generation') && shouldRenderCanvasMediaModule(node)) return true
  // Running work keeps its module only while its media is active; otherwise even a running node
  // may become a summary.
  return node.mediaActive && isCanvasNodeWorkflowActive(type, data)
}

interface NodeSummaryProps {
  windowId: string
  type: string
  data: JsonRecord
  active: boolean
  visible: boolean
  inputConnectionCount: number
  hasAllShotVideos: boolean | undefined
}

function NodeSummary({ windowId, type, data, active, visible, inputConnectionCount, hasAllShotVideos }: NodeSummaryProps) {
  const editor = useCanvasEditor()
  // The icon follows the type that is shown, which may depend on the data, while the switch below
  // goes by the stored `type`. The empty object lets a missing definition end in `null` instead of
  // an error.
  const { icon } = getWorkbenchNodeDefinition(getShownNodeType({ type, data })) ?? {}
  if (!icon) return null
  // The studio itself shows a finished film from this far away, so the one way on has to be open.
  const open = () => editor.activateWindow(windowId)
  switch (type) {
    case 'text-editor':
      return <TextEditorSummaryCard data={data} icon={icon} />
    case 'world-asset':
      return <WorldAssetSummaryCard {...{ data, icon, active, visible }} />
    case 'image-generation':
      return (
        <ImageGenerationSummaryCard
          {...{ data, icon, active, visible }}
          onUpload={() => void editor.requestMediaUpload(windowId, 'image')}
        />
      )
    // What the card learns about its video goes to the notes kept for this editor under the node's
    // id, rather than straight into the document from here.
    case 'video-generation':
      return (
        <VideoGenerationSummaryCard
          {...{ data, icon, active, visible }}
          noteData={(patch) => nodeNotes(editor).add(windowId, patch)}
          onUpload={() => void editor.requestMediaUpload(windowId, 'video')}
        />
      )
    // Only a node whose `script` is a record can be opened from here. Otherwise the card gets
    // `presentationOnly` and no `onOpen`.
    case 'script':
      return (
        <ScriptCard
          {...{ windowId, data, hasAllShotVideos }}
          hasInputConnection={inputConnectionCount > 0}
          mediaActive={active}
          {...(isRecord(data.script) ? { onOpen: open } : { presentationOnly: true })}
        />
      )
    case 'audio':
      return <AudioSummaryCard data={data} />
    case 'director-stage':
      return <DirectorStageSummaryCard data={data} onAction={open} />
    case 'composition':
      return <CompositionCard data={data} inputConnectionCount={inputConnectionCount} mediaActive={active} onAction={open} />
    // Types with a definition but no light card of their own show their icon alone, so a new node
    // type works here before it has a case.
    default:
      return (
        <CanvasNodeCard className="items-center justify-center">
          <CanvasNodeCenterIcon icon={icon} />
        </CanvasNodeCard>
      )
  }
}
