import type { TextTree } from '../foundation/texts/text-tree'
import { mediaUploadTexts, nodeCardTexts } from '../nodes/cards/node-card-texts'
import { externalImageTexts, externalMediaTexts, importTexts } from '../nodes/import/import-texts'
import { actionMenuTexts, modulePickerTexts } from '../workbench/add-node/add-node-texts'
import { canvasEmptyStateTexts } from '../workbench/canvas-empty-state-texts'
import { smartLayoutTexts, toolbarTexts, viewportRecoveryTexts } from '../workbench/chrome/chrome-texts'
import { projectViewTexts } from '../workbench/chrome/project-header-texts'
import { shortcutTexts } from '../workbench/chrome/shortcut-texts'
import { deletionTexts } from '../workbench/deletion/deletion-texts'
import { connectionTexts, frameTexts } from '../workbench/graph/connection-texts'
import { groupTexts } from '../workbench/groups/group-texts'
import { frameInspectorTexts } from '../workbench/media-preview/frame-inspector-texts'
import { nodeTypeTexts } from '../workbench/node-types/node-type-texts'
import { nodeMenuTexts, scriptStepTexts } from './project-folder/project-folder-texts'
import { productionFocusTexts } from '../workbench/production-focus/production-focus-texts'

/** The texts of the workbench under the name "canvas". */
export const canvasTexts = {
  ...deletionTexts,
  actionMenu: actionMenuTexts,
  connections: connectionTexts,
  emptyState: canvasEmptyStateTexts,
  externalImages: externalImageTexts,
  externalMedia: externalMediaTexts,
  frame: frameTexts,
  frameInspector: frameInspectorTexts,
  groups: groupTexts,
  import: importTexts,
  mediaUpload: mediaUploadTexts,
  modulePicker: modulePickerTexts,
  modules: nodeTypeTexts,
  nodeCards: { ...nodeCardTexts, script: { steps: scriptStepTexts } },
  nodeMenu: nodeMenuTexts,
  productionFocus: productionFocusTexts,
  projectView: projectViewTexts,
  shortcuts: shortcutTexts,
  smartLayout: smartLayoutTexts,
  toolbar: toolbarTexts,
  viewportRecovery: viewportRecoveryTexts,
} satisfies TextTree
