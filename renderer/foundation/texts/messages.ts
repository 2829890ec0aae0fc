import { generationErrorTexts } from '../errors/generation-error-texts'
import { promptErrorTexts } from '../errors/prompt-error-texts'
import { failureStageTexts, priceErrorTexts, shotPromptErrorTexts, videoSoundErrorTexts } from '../errors/task-error-texts'
import { mediaPlayerTexts } from '../media/player/media-player-texts'
import { canvasDocumentTexts } from '../../canvas-document/canvas-document-texts'
import { homeHeroTexts } from '../../library/home/home-texts'
import { localFileTexts } from '../../library/local-file-texts'
import { projectTexts } from '../../library/projects/project-texts'
import { accountTexts, authTexts } from '../../library/shell/account/account-texts'
import { clientBannerTexts } from '../../library/shell/cloud/client-banner-texts'
import { databaseRecoveryTexts } from '../../library/shell/database-recovery/database-recovery-texts'
import { clientUpdateTitle, updateNoticeTexts } from '../../library/shell/desktop-update/update-notice-texts'
import { backendTexts, creditTexts, languageTexts, navigationTexts } from '../../library/shell/rail/rail-texts'
import { recycleBinTexts } from '../../library/shell/recycle-bin/recycle-bin-texts'
import { workspaceFolderTexts, workspaceUpgradeTexts } from '../../library/shell/workspace-folder/workspace-folder-texts'
import { starterTexts } from '../../library/starter/starter-texts'
import { worldTexts } from '../../library/worlds/world-texts'
import { cloudRecoveryTexts, videoProviderTexts } from '../../nodes/cards/node-card-texts'
import { mediaHistoryRestoreTexts } from '../../nodes/import/import-texts'
import { spreadsheetImportNoticeTexts, spreadsheetImportTexts } from '../../script-workflows/spreadsheet-import/spreadsheet-import-texts'
import { canvasTexts } from '../../workbench/canvas-texts'
import { worldBindingActionTexts, worldBindingTexts } from '../../workbench/chrome/world-binding-texts'
import { panelTexts } from '../../workbench/media-preview/frame-inspector-texts'
import { projectFolderTexts } from '../../workbench/project-folder/project-folder-texts'
import { assistantProductionTexts } from './assistant-production-texts'
import { assistantToolTexts } from './assistant-tool-texts'
import { commonTexts } from './common-texts'
import { type KeyOf, type Locale, type MessageTree, messagesOf } from './text-tree'

/** Every text of the interface. The texts of a screen stand beside its code and get their first name here. */
const TEXTS = {
  account: accountTexts,
  appShell: { credits: creditTexts, hero: homeHeroTexts, language: languageTexts, navigation: navigationTexts },
  assistantRuntime: {
    production: assistantProductionTexts,
    tools: assistantToolTexts,
  },
  auth: authTexts,
  backend: backendTexts,
  canvas: {
    ...canvasTexts,
    generationTasks: { ...cloudRecoveryTexts, failureStages: failureStageTexts },
    mediaPlayer: mediaPlayerTexts,
    prompt: { errors: promptErrorTexts, panel: panelTexts, providers: videoProviderTexts },
    scriptDialog: { notices: spreadsheetImportNoticeTexts, prompts: shotPromptErrorTexts, spreadsheet: spreadsheetImportTexts },
    videoControls: videoSoundErrorTexts,
  },
  canvasDocument: canvasDocumentTexts,
  clientBanners: clientBannerTexts,
  cloudPricing: priceErrorTexts,
  common: commonTexts,
  databaseRecovery: databaseRecoveryTexts,
  desktopUpdate: { notice: updateNoticeTexts },
  generationErrors: generationErrorTexts,
  localFiles: localFileTexts,
  mediaHistoryRestore: mediaHistoryRestoreTexts,
  projectFolder: projectFolderTexts,
  projects: { ...projectTexts, workspaceFolder: workspaceFolderTexts, workspaceUpgrade: workspaceUpgradeTexts },
  recycleBin: recycleBinTexts,
  settings: { generation: { clientUpdate: clientUpdateTitle } },
  starter: starterTexts,
  worlds: { ...worldTexts, actions: { ...worldTexts.actions, ...worldBindingActionTexts }, binding: worldBindingTexts },
}

export type MessageKey = KeyOf<typeof TEXTS>

export const MESSAGES: Record<Locale, MessageTree> = {
  zh: messagesOf(TEXTS, 'zh'),
  en: messagesOf(TEXTS, 'en'),
  ja: messagesOf(TEXTS, 'ja'),
}
