import { toText } from '../../record-reading'
import type { PlayedCut } from './editorial-shots'

/** The place that a row's texts were written for, if its plan has moved it since. */
export const readFormerPlace = ({ formerPlace }: PlayedCut): string | undefined =>
  toText(formerPlace?.directorPlan?.sceneLocation) || undefined

/** Whether its picture was written there, too, and so doesn't tell where it plays now. */
export function hasFormerPicture({ formerPlace, visualDescription }: Pick<PlayedCut, 'formerPlace' | 'visualDescription'>): boolean {
  const withoutMarks = (text: unknown) => toText(text).replace(/[@＠]/gu, '')
  return formerPlace !== undefined && withoutMarks(formerPlace.visualDescription) === withoutMarks(visualDescription)
}
