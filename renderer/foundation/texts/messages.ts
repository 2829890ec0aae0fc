import { generationErrorTexts } from '../errors/generation-error-texts'
import { promptErrorTexts } from '../errors/prompt-error-texts'
import { failureStageTexts, priceErrorTexts, shotPromptErrorTexts, videoSoundErrorTexts } from '../errors/task-error-texts'
import { mediaPlayerTexts } from '../media/player/media-player-texts'
import { homeHeroTexts } from '../../library/home/home-texts'
import { localFileTexts } from '../../library/local-file-texts'
import { projectTexts } from '../../library/projects/project-texts'
import { starterTexts } from '../../library/starter/starter-texts'
import { worldTexts } from '../../library/worlds/world-texts'
import { canvasEmptyStateTexts } from '../../workbench/canvas-empty-state-texts'
import { assistantProductionTexts } from './assistant-production-texts'
import { assistantToolTexts } from './assistant-tool-texts'
import { commonTexts } from './common-texts'
import { type KeyOf, type Locale, type MessageTree, messagesOf } from './text-tree'

/** Every text of the interface. The texts of a screen stand beside its code and get their first name here. */
const TEXTS = {
  appShell: { hero: homeHeroTexts },
  assistantRuntime: {
    production: assistantProductionTexts,
    tools: assistantToolTexts,
  },
  canvas: {
    emptyState: canvasEmptyStateTexts,
    generationTasks: { failureStages: failureStageTexts },
    mediaPlayer: mediaPlayerTexts,
    prompt: { errors: promptErrorTexts },
    scriptDialog: { prompts: shotPromptErrorTexts },
    videoControls: videoSoundErrorTexts,
  },
  cloudPricing: priceErrorTexts,
  common: commonTexts,
  generationErrors: generationErrorTexts,
  localFiles: localFileTexts,
  projects: projectTexts,
  starter: starterTexts,
  worlds: worldTexts,
}

export type MessageKey = KeyOf<typeof TEXTS>

export const MESSAGES: Record<Locale, MessageTree> = {
  zh: messagesOf(TEXTS, 'zh'),
  en: messagesOf(TEXTS, 'en'),
  ja: messagesOf(TEXTS, 'ja'),
}
