import { perEditor } from '../../workbench/features/per-editor'
import { createContentImport } from './content-import'
import { createExternalMediaImport } from './external-media-import'
import { createExternalMediaReplacement } from './external-media-replacement'

/** Makes nodes of what comes from outside. Each import tells the user itself what went wrong. */
export const canvasImports = perEditor((editor) => {
  const media = createExternalMediaImport(editor)
  return { ...media, ...createContentImport(editor, media), ...createExternalMediaReplacement(editor) }
})
