/*
 * Shows the generation panel that fits the selected canvas node. The selected window is first
 * combined with the videos left in the queue, and everything after that, from the visibility check
 * to the choice of panel, reads this combined window and not the raw selection. A separate wrapper
 * decides whether the panel may float over the canvas at all.
 */
import { useMemo } from 'react'
import { asNode } from '#schema/canvas/node-data'
import { readCanvasVideoUpscaleDerivedSource } from '#schema/canvas/video-upscale'
import { atRestWhenLeft } from '../script-workflows/videos/left-videos'
import { useEditorState } from '../workbench/editor/editor-context'
import { areNodePanelsHidden, getSelectedWindow } from '../workbench/editor/editor-selectors'
import { assistantComposerOpen } from '../workbench/features/assistant-slots'
import { leftQueuedVideos } from '../workbench/features/generation-task-slot'
import { shouldShowNodeBottomPanel } from '../workbench/viewport/should-show-node-bottom-panel'
import { ImagePanel } from './image/image-panel'
import { ScriptPanel } from './script/script-panel'
import { VideoPanel } from './video/video-panel'
import { VideoUpscalePanel } from './video/video-upscale-panel'

/** Where the selected node is written and generated. It only edits and queues: the runner does the rest. */
export function NodeBottomPanel() {
  const selected = useEditorState(getSelectedWindow)
  const left = leftQueuedVideos.useValue()
  const window = useMemo(() => selected && atRestWhenLeft(left, selected), [selected, left])
  if (!window || !shouldShowNodeBottomPanel(window)) return null
  const script = asNode(window, 'script')
  // The key ties the panel to its node: selecting another script mounts a new panel, so no
  // component state carries over. The other panels do the same.
  if (script) return <ScriptPanel key={window.id} node={script} />
  const image = asNode(window, 'image-generation')
  if (image) return <ImagePanel key={window.id} node={image} />
  const video = asNode(window, 'video-generation')
  if (!video) return null
  // A video node with a readable upscale source gets the upscale panel; without one it is an
  // ordinary video node.
  const source = readCanvasVideoUpscaleDerivedSource(video.data, video.id)
  return source ? <VideoUpscalePanel key={window.id} node={video} source={source} /> : <VideoPanel key={window.id} node={video} />
}

export function FloatingNodePanel() {
  const isComposerOpen = assistantComposerOpen.useValue()
  // Returning null unmounts the panel, so its component state doesn't survive a media preview.
  const isHidden = useEditorState((state) => areNodePanelsHidden(state) || state.mediaPreview !== null)
  return isHidden || isComposerOpen ? null : <NodeBottomPanel />
}
