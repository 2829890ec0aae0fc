import type { DirectorStageObject } from './director-stage'
import type { DirectorStageActorPreset } from './director-stage-presets'

const ANNOTATION_NAME_LENGTH = 24

/** Chinese, then English. */
const actorTypeLabels: Record<DirectorStageActorPreset, readonly [string, string]> = {
  adult_male: ['成年男性', 'adult man'],
  adult_female: ['成年女性', 'adult woman'],
  boy: ['男孩（儿童）', 'boy (child)'],
  girl: ['女孩（儿童）', 'girl (child)'],
  teen: ['青少年', 'teenager'],
  chibi: ['二头身', 'chibi proxy'],
  senior_male: ['老年男性', 'senior man'],
  senior_female: ['老年女性', 'senior woman'],
  tall: ['高个成年男性', 'tall adult man'],
  short: ['矮个成年女性', 'short adult woman'],
  slim: ['偏瘦成年女性', 'slim adult woman'],
  heavy: ['丰满成年男性', 'heavy adult man'],
  athletic: ['健壮成年男性', 'athletic adult man'],
  neutral: ['中性成人素模', 'neutral adult proxy'],
}

function directorStageActorTypeLabel(preset: DirectorStageActorPreset | undefined, english = false): string {
  return actorTypeLabels[preset ?? 'adult_male'][english ? 1 : 0]
}

/** "A2" for the second actor, "O1" for the first set piece, hidden ones counted; empty for an unknown id. */
export function directorStageObjectMarker(objects: readonly DirectorStageObject[], objectId: string): string {
  const object = objects.find(({ id }) => id === objectId)
  if (!object) return ''
  const position = objects.filter(({ kind }) => kind === object.kind).indexOf(object) + 1
  return `${object.kind === 'actor' ? 'A' : 'O'}${position}`
}

/** The one-line label above an object on a capture. */
export function directorStageObjectAnnotation(objects: readonly DirectorStageObject[], object: DirectorStageObject): string {
  const name = Array.from(object.name.replace(/\s+/gu, ' ').trim())
  const shortName = name.length > ANNOTATION_NAME_LENGTH ? [...name.slice(0, ANNOTATION_NAME_LENGTH - 1), '…'] : name
  return `${directorStageObjectMarker(objects, object.id)} ${shortName.join('')}`.trim()
}

/** Tells an image generator who the marked figures of a capture are; empty without a visible actor. */
export function createDirectorStageSpatialGuideDescription(objects: readonly DirectorStageObject[]): string {
  const actors = objects
    .filter((object) => object.kind === 'actor' && object.visible)
    .map(({ id, name, actorPreset }) => {
      return `${directorStageObjectMarker(objects, id)} = "${name}" (${directorStageActorTypeLabel(actorPreset, true)})`
    })
  return actors.length > 0 ? `Spatial actor marker map: ${actors.join('; ')}.` : ''
}
