import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { type ContentImport, createContentImport } from './content-import'
import { createExternalMediaImport, type ExternalMediaImport } from './external-media-import'
import { createExternalMediaReplacement, type ExternalMediaReplacement } from './external-media-replacement'

/** Makes nodes of what comes from outside. Each import tells the user itself what went wrong. */
export interface CanvasImportActions extends ContentImport, ExternalMediaImport, ExternalMediaReplacement {}

export function createCanvasImportActions(editor: CanvasEditor): CanvasImportActions {
  return {
    ...createContentImport(editor),
    ...createExternalMediaImport(editor),
    ...createExternalMediaReplacement(editor),
  }
}
