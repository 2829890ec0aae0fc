import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'

export const findDirectorStageWindow = ({ windows }: Pick<CanvasDocument, 'windows'>, id: string): CanvasWindow | undefined =>
  windows.find((window) => window.id === id && window.type === 'director-stage')

/** Of the preview video that a camera of the stage has recorded. */
export const fileExtension = (mimeType: string): 'mp4' | 'webm' => (mimeType.includes('mp4') ? 'mp4' : 'webm')
