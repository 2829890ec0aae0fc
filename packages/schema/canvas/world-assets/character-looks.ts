import type { ImageReference } from '../../generation/media-requests'
import { normalizeMentionText } from '../../prompts/mentions/asset-name-search'
import { normalizeAssetCharacterSubjectForm } from '../../prompts/assets/character-identity'
import { OTHER_LOOK_SOURCE } from '../../prompts/reference-bindings'
import { readString } from '../../record-reading'
import type { CharacterRecord } from '../../records/world'
import { identifyPersons } from '../../scripts/assets/character-forms'

// A person who changes is a character for each look. All their pictures have one face: that of the first.

export type CharacterLook = Pick<CharacterRecord, 'id' | 'name' | 'dna' | 'primarySheetBlobHash' | 'createdAt'>

/** By the characters' ids, the same for all looks of a person. */
export function identifyPersonsOfWorld(characters: readonly CharacterLook[]): Map<string, string> {
  return identifyPersons(characters.map(({ id, name, dna }) => ({ id, name, persona: readString(dna, 'persona') })))
}

/** With the person's picture in another look, unless the character has an example of its own. */
export function withFaceOfPerson(
  references: readonly ImageReference[],
  characters: readonly CharacterLook[],
  character: CharacterLook | undefined,
): ImageReference[] {
  const given = references.filter(({ sourceKind }) => sourceKind !== OTHER_LOOK_SOURCE)
  const model = character && findModel(characters, character)
  if (!model?.primarySheetBlobHash) return given
  const face: ImageReference = {
    blobHash: model.primarySheetBlobHash,
    label: model.name,
    referenceName: model.name,
    referenceRole: 'character',
    sourceKind: OTHER_LOOK_SOURCE,
  }
  const isFace = ({ blobHash }: ImageReference) => blobHash === face.blobHash
  if (given.some(isFace)) return given.map((reference) => (isFace(reference) ? { ...reference, ...face } : reference))
  return given.some(({ referenceRole }) => referenceRole === 'character') ? given : [...given, face]
}

/** Whether the picture that this one is drawn from is still being made. Of two that are queued, the first look goes first. */
export function awaitsFaceOfPerson(
  characters: readonly CharacterLook[],
  character: CharacterLook,
  statusOf: (look: CharacterLook) => string | undefined,
): boolean {
  const looks = listLooks(characters, character)
  const isAwaited = (look: CharacterLook) =>
    statusOf(look) === 'generating' || (statusOf(look) === 'queued' && looks.indexOf(look) < looks.indexOf(character))
  const model = listModels(characters, character).find((look) => look.primarySheetBlobHash || isAwaited(look))
  return model !== undefined && isAwaited(model)
}

/** The look whose picture this one is drawn from. */
export function findModel(characters: readonly CharacterLook[], character: CharacterLook): CharacterLook | undefined {
  return listModels(characters, character).find(({ primarySheetBlobHash }) => primarySheetBlobHash)
}

/** The looks whose face this one takes over, the best first. A picture that is made anew follows only earlier looks. */
function listModels(characters: readonly CharacterLook[], character: CharacterLook): CharacterLook[] {
  const looks = listLooks(characters, character)
  const models = character.primarySheetBlobHash ? looks.slice(0, looks.indexOf(character)) : looks.filter((look) => look !== character)
  return models.filter((look) => isSameKindOfBeing(look, character))
}

/** Of the person, who begins as their bare name says. */
function listLooks(characters: readonly CharacterLook[], character: CharacterLook): CharacterLook[] {
  const all = characters.map((other) => (other.id === character.id ? character : other))
  const known = all.includes(character) ? all : [...all, character]
  const personOf = identifyPersonsOfWorld(known)
  const person = personOf.get(character.id)
  const isChanged = ({ name }: CharacterLook) => Number(normalizeMentionText(name) !== person)
  return known
    .filter((look) => personOf.get(look.id) === person)
    .toSorted((first, second) => isChanged(first) - isChanged(second) || first.createdAt.localeCompare(second.createdAt))
}

/** Who turns into a fox has no face to keep. */
function isSameKindOfBeing(first: CharacterLook, second: CharacterLook): boolean {
  const [one, other] = [first, second].map(({ dna }) => normalizeAssetCharacterSubjectForm(dna.subjectForm) ?? 'unknown')
  return one === other || one === 'unknown' || other === 'unknown'
}
