import type { GeneratedScript } from '../../production/generated-script'
import { setFields } from '../../production/set-fields'
import { toText } from '../../record-reading'
import { changePlayedRows, mapRows } from './lit-times'

/** A row whose picture is rewritten remembers what it said when its looks were planned, until it says that again. */
export function notePlannedPictures(before: GeneratedScript, after: GeneratedScript): GeneratedScript {
  const formerRows = mapRows(before)
  return changePlayedRows(before, after, (row, id) => {
    const former = formerRows.get(id)
    const [formerPicture, picture] = [former, row].map((cut) => toText(cut?.visualDescription))
    if (!former || formerPicture === picture) return row
    const plannedPicture = former.plannedPicture ?? formerPicture
    return setFields({ ...row, plannedPicture: plannedPicture === picture ? undefined : plannedPicture })
  })
}
