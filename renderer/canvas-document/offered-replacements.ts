import type { WorkReplacement } from '#interface-rules/canvas/work-replacements'
import { toTexts } from '#schema/record-reading'
import { StoredValue } from '../library/browser-store/stored-value'

/**
 * Of what agents have replaced only what the user didn't find in the undo history when the project was opened before. Else one undo too
 * many would change what an agent did months ago.
 */
export function takeNewReplacements(projectId: string, replacements: readonly WorkReplacement[]): WorkReplacement[] {
  const offered = new StoredValue(`tovan-studio:offered-replacements:${projectId}`, toTexts)
  try {
    const known = new Set(offered.get())
    if (replacements.length > 0) offered.set(replacements.map(nameReplacement))
    else if (known.size > 0) offered.clear()
    return replacements.filter((replacement) => !known.has(nameReplacement(replacement)))
  } catch {
    // Without storage an undo step too many does less harm than one too few.
    return [...replacements]
  }
}

const nameReplacement = ({ states }: WorkReplacement) => states.join(' ')
