import type { TextTree } from '../foundation/texts/text-tree'
import { mediaUploadTexts, nodeCardTexts } from '../nodes/cards/node-card-texts'
import { externalImageTexts, externalMediaTexts, importTexts } from '../nodes/import/import-texts'
import { actionMenuTexts, modulePickerTexts } from './add-node/add-node-texts'
import { canvasEmptyStateTexts } from './canvas-empty-state-texts'
import { smartLayoutTexts, toolbarTexts, viewportRecoveryTexts } from './chrome/chrome-texts'
import { projectViewTexts } from './chrome/project-header-texts'
import { shortcutTexts } from './chrome/shortcut-texts'
import { deletionTexts } from './deletion/deletion-texts'
import { connectionTexts, frameTexts } from './graph/connection-texts'
import { groupTexts } from './groups/group-texts'
import { frameInspectorTexts } from './media-preview/frame-inspector-texts'
import { nodeTypeTexts } from './node-types/node-type-texts'
import { nodeMenuTexts, scriptStepTexts } from './project-folder/project-folder-texts'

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
  projectView: projectViewTexts,
  shortcuts: shortcutTexts,
  smartLayout: smartLayoutTexts,
  toolbar: toolbarTexts,
  viewportRecovery: viewportRecoveryTexts,
} satisfies TextTree
