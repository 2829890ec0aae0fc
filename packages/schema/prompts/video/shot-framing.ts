import { normalizeShotSizeValue } from '../../production/shots/shot-size'
import { cleanPromptText } from '../prompt-text'

/** The composition, unless it only names the shot size once more. */
export function compositionBesidesShotSize(composition: unknown, shotSize: unknown): string {
  const text = cleanPromptText(composition)
  return text === normalizeShotSizeValue(cleanPromptText(shotSize)) ? '' : text
}
