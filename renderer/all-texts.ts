/*
 * Collects the texts of the interface in one list, derives the type of their keys from it, and
 * installs the list when the module loads. Some families carry their full path and stand in the
 * list as they are; others are short trees that get their outer names from the wrapper here.
 * `checking` in databaseRecoveryTexts, for example, becomes databaseRecovery.checking because its
 * entry puts it under `databaseRecovery`. Moving a family to another wrapper therefore renames its
 * keys wherever they are used. Where an entry spreads a family into a group, a name written after
 * the spread replaces an equal one inside it.
 */
import { databaseRecoveryTexts } from './app/database-recovery/database-recovery-texts'
import { homeHeroTexts } from './app/home/home-texts'
import { backendTexts, creditTexts, languageTexts, navigationTexts } from './app/rail/rail-texts'
import { recycleBinTexts } from './app/recycle-bin/recycle-bin-texts'
import { assetControlTexts } from './asset-controls/asset-control-texts'
import { styleLibraryTexts } from './asset-controls/style-library/style-library-texts'
import { projectWorldTexts } from './world-library/project-world/project-world-texts'
import { novelAssetTexts } from './asset-editor/novel-assets/novel-asset-texts'
import { stylePresetTexts } from './asset-controls/styles/style-preset-texts'
import { canvasDocumentTexts } from './canvas-document/canvas-document-texts'
import { directorStageTexts } from './director-stage/director-stage-texts'
import { stagePresetTexts } from './director-stage/stage-preset-texts'
import { generationErrorTexts } from './foundation/errors/generation-error-texts'
import { promptErrorTexts } from './foundation/errors/prompt-error-texts'
import { failureStageTexts, priceErrorTexts, shotPromptErrorTexts, videoSoundErrorTexts } from './foundation/errors/task-error-texts'
import { mediaPlayerTexts } from './foundation/media/player/media-player-texts'
import { assistantComposerTexts } from './assistant/composer/composer-texts'
import { assistantEngineTexts } from './assistant/engines/engine-texts'
import { assistantInputTexts } from './assistant/inputs/input-texts'
import { assistantFailureTexts } from './assistant/panel/failure-texts'
import { assistantPanelTexts } from './assistant/panel/panel-texts'
import { skillOutcomeTexts } from './assistant/skills/skill-outcome-texts'
import { skillPickerTexts } from './assistant/skills/skill-picker-texts'
import { skillTexts } from './assistant/skills/skill-texts'
import { assistantProductionTexts } from './foundation/texts/assistant-production-texts'
import { assistantToolTexts } from './foundation/texts/assistant-tool-texts'
import { commonTexts } from './foundation/texts/common-texts'
import { defaultModelTexts } from './generation-controls/defaults/default-model-texts'
import { modelTexts } from './generation-controls/models/model-texts'
import { parameterTexts } from './generation-controls/parameters/parameter-texts'
import { progressTexts } from './generation-controls/progress/progress-texts'
import { profileTexts } from './account-screens/profile/profile-texts'
import { packageTexts } from './account-screens/recharge/package-texts'
import { rechargeTexts } from './account-screens/recharge/recharge-texts'
import { signInTexts } from './account-screens/sign-in/sign-in-texts'
import { verificationTexts } from './account-screens/verification/verification-texts'
import { accountTexts, authTexts } from './library/account/account-texts'
import { clientBannerTexts } from './library/cloud/client-banner-texts'
import { clientUpdateTitle, updateNoticeTexts } from './library/desktop-update/update-notice-texts'
import { localFileTexts } from './library/local-file-texts'
import { projectTexts } from './library/projects/project-texts'
import { replacedWorkTexts } from './library/replaced-work/replaced-work-texts'
import { starterTexts } from './library/starter/starter-texts'
import { workspaceFolderTexts, workspaceUpgradeTexts } from './library/workspace-folder/workspace-folder-texts'
import { worldTexts } from './library/worlds/world-texts'
import { cloudRecoveryTexts } from './nodes/cards/node-card-texts'
import { mediaHistoryRestoreTexts } from './nodes/import/import-texts'
import { canvasTexts } from './project-page/canvas-texts'
import { projectFolderTexts } from './project-page/project-folder/project-folder-texts'
import { spreadsheetImportNoticeTexts, spreadsheetImportTexts } from './script-workflows/spreadsheet-import/spreadsheet-import-texts'
import { scriptCardTexts } from './nodes/script/script-card-texts'
import { scriptTexts } from './script-workflows/script-texts'
import { importFlowTexts } from './script-workflows/spreadsheet-import/import-flow-texts'
import { connectionTexts } from './settings/connections/connection-texts'
import { providerTexts } from './settings/providers/provider-texts'
import { settingsTexts } from './settings/settings-texts'
import { updateTexts } from './settings/updates/update-texts'
import { worldBindingActionTexts, worldBindingTexts } from './workbench/chrome/world-binding-texts'
import { panelTexts } from './workbench/media-preview/frame-inspector-texts'
import { worldLibraryTexts } from './world-library/world-library-texts'
import { assetCardTexts } from './asset-controls/cards/asset-card-texts'
import { assetEditorTexts } from './asset-editor/asset-editor-texts'
import { voiceTexts } from './asset-editor/voice/voice-texts'
import { characterLibraryTexts } from './asset-editor/character-library/character-library-texts'
import { finalPromptTexts } from './storyboard-editor/final-prompt/final-prompt-texts'
import { directionTexts } from './storyboard-editor/review/direction-texts'
import { qualityTexts } from './storyboard-editor/review/quality-texts'
import { scriptDialogTexts } from './storyboard-editor/script-dialog-texts'
import { shotTableTexts } from './storyboard-editor/table/shot-table-texts'
import { installTexts } from './foundation/texts/messages'
import type { KeyOf } from './foundation/texts/text-tree'
import { compositionTexts } from './composition/composition-texts'
import { compositionCardTexts } from './nodes/modules/composition-card-texts'
import { generationCardTexts } from './nodes/cards/generation-card-texts'
import { scriptAssetTexts } from './script-workflows/assets/script-asset-texts'
import { guideBoardTexts } from './script-workflows/guide-boards/guide-board-texts'
import { assetWorkspaceTexts } from './storyboard-editor/assets/asset-workspace-texts'
import { queueTexts } from './generation-queue/queue-texts'
import { taskMonitorTexts } from './generation-panel/task-monitor/task-monitor-texts'
import { panelControlTexts } from './generation-panel/controls/control-texts'
import { generationPanelTexts } from './generation-panel/generation-panel-texts'
import { nodeBarTexts } from './node-bar/node-bar-texts'
import { imageEditingTexts } from './image-editing/image-editing-texts'
import { promptWorkflowTexts } from './script-workflows/prompts/prompt-workflow-texts'
import { shotVideoTexts } from './storyboard-editor/videos/shot-video-texts'

/**
 * Every text of the interface. The texts of a screen stand beside its code, under their full keys, and have one line here.
 * Several families may add to one group, but no two may claim one key. Every page entry imports this file first.
 */
export const TEXT_FAMILIES = [
  { account: accountTexts, auth: authTexts, backend: backendTexts },
  signInTexts,
  verificationTexts,
  profileTexts,
  rechargeTexts,
  packageTexts,
  { appShell: { credits: creditTexts, hero: homeHeroTexts, language: languageTexts, navigation: navigationTexts } },
  { assistantRuntime: { production: assistantProductionTexts, tools: assistantToolTexts } },
  assistantComposerTexts,
  assistantEngineTexts,
  assistantInputTexts,
  assistantFailureTexts,
  assistantPanelTexts,
  skillOutcomeTexts,
  skillPickerTexts,
  skillTexts,
  { canvas: canvasTexts, canvasDocument: canvasDocumentTexts, projectFolder: projectFolderTexts },
  { canvas: { generationTasks: { ...cloudRecoveryTexts, failureStages: failureStageTexts } } },
  { canvas: { mediaPlayer: mediaPlayerTexts, videoControls: videoSoundErrorTexts } },
  { canvas: { prompt: { errors: promptErrorTexts, panel: panelTexts } } },
  {
    canvas: { scriptDialog: { notices: spreadsheetImportNoticeTexts, prompts: shotPromptErrorTexts, spreadsheet: spreadsheetImportTexts } },
  },
  { clientBanners: clientBannerTexts, cloudPricing: priceErrorTexts },
  { common: commonTexts, generationErrors: generationErrorTexts },
  { databaseRecovery: databaseRecoveryTexts, recycleBin: recycleBinTexts, replacedWork: replacedWorkTexts, starter: starterTexts },
  { desktopUpdate: { notice: updateNoticeTexts }, settings: { generation: { clientUpdate: clientUpdateTitle } } },
  { localFiles: localFileTexts, mediaHistoryRestore: mediaHistoryRestoreTexts },
  { projects: { ...projectTexts, workspaceFolder: workspaceFolderTexts, workspaceUpgrade: workspaceUpgradeTexts } },
  { worlds: worldTexts },
  { worlds: { actions: worldBindingActionTexts, binding: worldBindingTexts } },
  compositionTexts,
  compositionCardTexts,
  providerTexts,
  settingsTexts,
  connectionTexts,
  updateTexts,
  assetControlTexts,
  characterLibraryTexts,
  voiceTexts,
  assetEditorTexts,
  assetCardTexts,
  styleLibraryTexts,
  projectWorldTexts,
  novelAssetTexts,
  stylePresetTexts,
  defaultModelTexts,
  modelTexts,
  parameterTexts,
  progressTexts,
  worldLibraryTexts,
  generationCardTexts,
  taskMonitorTexts,
  queueTexts,
  scriptAssetTexts,
  guideBoardTexts,
  assetWorkspaceTexts,
  panelControlTexts,
  imageEditingTexts,
  nodeBarTexts,
  generationPanelTexts,
  directorStageTexts,
  stagePresetTexts,
  scriptTexts,
  scriptCardTexts,
  importFlowTexts,
  promptWorkflowTexts,
  shotVideoTexts,
  scriptDialogTexts,
  shotTableTexts,
  finalPromptTexts,
  directionTexts,
  qualityTexts,
] as const

/**
 * Adds to the types of the messages module from outside, so the names of the texts reach it
 * without an import of this list there. The block exists for the type checker and does nothing at
 * run time; installTexts below is its counterpart for the values. The path must lead to the same
 * module from which installTexts is imported: if that module moves, change both. The addition
 * counts as soon as this file is part of the program being checked, even for files that don't
 * import it themselves.
 */
declare module './foundation/texts/messages' {
  // This has to stay an interface of this name, because TypeScript joins interfaces of one name
  // within a module, while a type alias of the same name would be an error. What is written here
  // is added to the members declared there. A second declaration of `key` with another type would
  // not compile, so new texts belong in TEXT_FAMILIES and not in another block like this one.
  interface InstalledTexts {
    /**
     * `typeof` takes the type of the list, and `[number]` makes it the union of its entries, so a
     * family added to the list brings its keys along with no further step. The `as const` on the
     * list keeps each entry's own type. This works as long as the families keep their exact names:
     * one annotated as a plain TextTree would no longer say which keys it has, which is why the
     * text files shown here end in `satisfies TextTree`. From verificationTexts comes
     * auth.email.sendCode, for example, beside the keys that authTexts puts under `auth`.
     */
    key: KeyOf<(typeof TEXT_FAMILIES)[number]>
  }
}

// Runs once, when this module is first loaded. The imports above are evaluated before it, so the
// list is complete by then. The types are derived from the very array that is passed here, so a
// family missing from it is missing from both: its keys don't become known names, and its texts
// are not handed over. The test beside this file imports the list too and thereby runs this call.
// As it holds the keys to be unique across families, the order of the entries has no conflict to
// settle.
installTexts(TEXT_FAMILIES)
