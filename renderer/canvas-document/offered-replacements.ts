import type { WorkReplacement } from '#interface-rules/canvas/work-replacements'
import { toTexts } from '#schema/record-reading'
import { StoredValue } from '../library/browser-store/stored-value'

const MOST_REMEMBERED = 50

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

/** Of these only what the user has yet to hear of, which counts as told from now on. */
export function takeUntoldReplacements<Replacement extends WorkReplacement>(
  projectId: string,
  replacements: readonly Replacement[],
): Replacement[] {
  if (replacements.length === 0) return []
  const told = new StoredValue(`tovan-studio:told-replacements:${projectId}`, toTexts)
  try {
    const known = told.get() ?? []
    const untold = replacements.filter((replacement) => !known.includes(nameReplacement(replacement)))
    if (untold.length > 0) told.set([...known, ...untold.map(nameReplacement)].slice(-MOST_REMEMBERED))
    return untold
  } catch {
    return [...replacements]
  }
}

const nameReplacement = ({ states }: WorkReplacement) => states.join(' ')
