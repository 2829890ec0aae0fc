export type CanvasNodePrimaryAction = 'open-text-editor' | 'open-workspace' | 'open-image-preview' | 'open-video-preview' | 'focus'

const EDITORS: Readonly<Record<string, CanvasNodePrimaryAction>> = {
  'text-editor': 'open-text-editor',
  script: 'open-workspace',
  composition: 'open-workspace',
  'director-stage': 'open-workspace',
}

const PREVIEWS: Readonly<Record<string, CanvasNodePrimaryAction>> = {
  'image-generation': 'open-image-preview',
  'storyboard-guide-board': 'open-image-preview',
  'world-asset': 'open-image-preview',
  'video-generation': 'open-video-preview',
}

/** What a double click on a node does. */
export function resolveCanvasNodePrimaryAction(type: string, hasPreviewMedia: boolean): CanvasNodePrimaryAction {
  return EDITORS[type] ?? (hasPreviewMedia ? PREVIEWS[type] : undefined) ?? 'focus'
}
