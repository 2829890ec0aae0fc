import { nodesFeature } from '../nodes/feature'
import type { CanvasFeature } from '../workbench/features/canvas-feature'
import { assistantFeature } from '../assistant/feature'
import { compositionFeature } from '../composition/feature'
import { directorStageFeature } from '../director-stage/feature'
import { generationPanelFeature } from '../generation-panel/feature'
import { generationQueueFeature } from '../generation-queue/feature'
import { taskMonitorFeature } from '../generation-panel/task-monitor/feature'
import { novelAssetsFeature } from '../asset-editor/novel-assets/feature'
import { scriptAssetsFeature } from '../script-workflows/assets/feature'
import { guideBoardFeature } from '../script-workflows/guide-boards/feature'
import { storyboardFeature } from '../storyboard-editor/feature'
import { projectWorldFeature } from '../world-library/project-world/feature'
import { imageEditingFeature } from '../image-editing/feature'
import { nodeBarFeature } from '../node-bar/feature'
import { scriptFeature } from '../script-workflows/feature'
import { scriptPromptsFeature } from '../script-workflows/prompts/feature'
import { shotVideosFeature } from '../storyboard-editor/videos/feature'
import { scriptBarFeature } from '../storyboard-editor/node-bar/feature'

/** Everything that is plugged into the open project. Layers are drawn in this order. */
export const FEATURES: readonly CanvasFeature[] = [
  nodesFeature,
  compositionFeature,
  directorStageFeature,
  generationQueueFeature,
  generationPanelFeature,
  imageEditingFeature,
  nodeBarFeature,
  taskMonitorFeature,
  novelAssetsFeature,
  scriptAssetsFeature,
  guideBoardFeature,
  storyboardFeature,
  projectWorldFeature,
  scriptFeature,
  scriptPromptsFeature,
  shotVideosFeature,
  scriptBarFeature,
  assistantFeature,
]
