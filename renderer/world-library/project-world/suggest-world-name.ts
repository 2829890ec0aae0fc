/*
 * Offers a name for a new world by going down a chain: the project's name, the title of a text
 * node, then a fixed default. The first two are put into a translated pattern, while the default
 * stands as it is.
 */
import { getScriptSourceRefs } from '#schema/canvas/generation-inputs/index'
import { DEFAULT_PROJECT_NAMES, isDefaultName } from '#schema/default-names'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { readNovelTitle } from '../../workbench/files/canvas-file-types'
import { nodeTypeTexts } from '../../workbench/node-types/node-type-texts'

/** Named after the project, or after the story while nobody has named the project. */
export function suggestWorldName(editor: CanvasEditor, scriptWindowId: string | undefined): string {
  const { project, t } = editor.get()
  // A blank name counts as none, and so does a default like 'Untitled project 2'.
  const isNamed = project.name.trim() !== '' && !isDefaultName(project.name, DEFAULT_PROJECT_NAMES)
  const title = isNamed ? project.name : findStoryTitle(editor, scriptWindowId)
  return title ? interpolateMessage(t('canvas.scriptDialog.generatedNaming.worldName'), { title }) : t('worlds.defaultName')
}

function findStoryTitle(editor: CanvasEditor, scriptWindowId: string | undefined): string | undefined {
  const document = editor.documentRef.current
  const script = document.windows.find(({ id }) => id === scriptWindowId)
  // A script node narrows the search to its own text sources. Without one, or if its id isn't on
  // the canvas, every text editor counts.
  const texts = script
    ? getScriptSourceRefs(script, document).filter(({ kind }) => kind === 'text')
    : document.windows.filter(({ type }) => type === 'text-editor')
  // Texts that still have a default title are passed over for the next one.
  const named = texts.find(({ title }) => !isDefaultName(title, nodeTypeTexts.textEditor.title))
  // 'The Last Ferry.en.docx' becomes 'The Last Ferry'. If nothing is left, the empty string makes
  // the caller use the default name.
  return named && readNovelTitle(named.title).trim()
}
