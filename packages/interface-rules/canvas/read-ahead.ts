import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { normalizeWorkbenchWindow } from '#schema/canvas/normalize-canvas-window'
import { syncScriptLinkedVideoInputs } from '#schema/canvas/script-linked-videos'

/**
 * Compares the storyboards of a stored document with their assets and clips, one after the other. What is found in step is
 * remembered, so that `normalizeWorkbenchDocument` is done at once afterwards: for a hundred episodes it would keep the page from
 * everything else for seconds.
 */
export async function readStoryboardsAhead(document: CanvasDocument, rest: () => Promise<void> | undefined): Promise<void> {
  const scripts = document.windows.filter(({ type }) => type === 'script')
  const clips = document.windows.filter(({ type }) => type === 'video-generation')
  const others = document.windows.filter(({ type }) => type !== 'script' && type !== 'video-generation')
  for (const script of scripts) {
    const own = clips.filter(({ data }) => data.sourceScriptWindowId === script.id)
    normalizeWorkbenchWindow(script)
    syncScriptLinkedVideoInputs({ ...document, windows: [...others, script, ...own], connections: [] })
    await rest()
  }
}
