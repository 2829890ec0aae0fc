import { isOneOf } from '#schema/record-reading'
import type { Translate } from '../../foundation/texts/i18n'
import { findText } from '../../foundation/texts/messages'
import { WORKBENCH_NODE_TYPES, type WorkbenchNodeType } from './node-definitions'

const TITLE_KEYS = {
  'text-editor': 'canvas.modules.textEditor.title',
  script: 'canvas.modules.script.title',
  'image-generation': 'canvas.modules.imageGeneration.title',
  'storyboard-guide-board': 'canvas.modules.storyboardGuideBoard.title',
  'video-generation': 'canvas.modules.videoGeneration.title',
  audio: 'canvas.modules.audio.title',
  'world-asset': 'canvas.modules.worldAsset.title',
  composition: 'canvas.modules.composition.title',
  'director-stage': 'canvas.modules.directorStage.title',
} as const satisfies Record<WorkbenchNodeType, Parameters<Translate>[0]>

/** What users call a type of node. A type that isn't known goes by the title that came with it. */
export function getWorkbenchNodeTitle(type: string, t: Translate, ownTitle = type): string {
  return isOneOf(WORKBENCH_NODE_TYPES, type) ? t(TITLE_KEYS[type]) : ownTitle
}

/** Whether a node still has the title that it was made with, in whichever language that was. */
export function hasDefaultTitle({ type, title }: { type: string; title: string }): boolean {
  const names = isOneOf(WORKBENCH_NODE_TYPES, type) ? Object.values(findText(TITLE_KEYS[type]) ?? {}) : []
  return names.some((name) => title.startsWith(name) && /^ ?\d*$/.test(title.slice(name.length)))
}
