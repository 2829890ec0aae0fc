import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptShot } from '../../production/generated-script'
import { findDuplicateName, splitFormName } from '../../entity-names'
import { readString } from '../../record-reading'
import { normalizeMentionText } from '../../prompts/mentions/asset-name-search'

// Who or what changes for good has a picture for each look: "Della" and "Della·cropped curls", "the sword" and "the sword·broken".
// A shot shows one of them.

type NamedCharacter = Pick<GeneratedScriptAsset, 'id' | 'name'> & Partial<Pick<GeneratedScriptAsset, 'proposedName' | 'persona'>>

export { splitFormName }

interface NamedLook {
  id: string
  name: string
  persona?: string | undefined
  /** Where the World keeps it. */
  dna?: object
}

/**
 * What the looks of a person, place or thing are called once that has another name: "Della·cropped curls" is Della's, whatever Della is
 * called. A look keeps its name where somebody else has the new one already.
 */
export function listRenamedLooks<Look extends NamedLook>(
  assets: readonly Look[],
  { former, name }: { former: string; name: string },
  taken: readonly { id: string; name: string }[] = assets,
): { look: Look; name: string }[] {
  return assets.flatMap((look) => {
    const person = splitFormName(look.name)?.person ?? ''
    const isWholeName = normalizeMentionText(look.persona ?? readString(look.dna, 'persona')) === normalizeMentionText(look.name)
    if (isWholeName || normalizeMentionText(person) !== normalizeMentionText(former)) return []
    const renamed = name + look.name.trim().slice(person.length)
    return findDuplicateName(taken, renamed, look.id) ? [] : [{ look, name: renamed }]
  })
}

/** Tells who each character is, whatever form it shows. Only a person who is known by the bare name has forms: "安娜·卡列尼娜" is a name. */
export function identifyPersons(characters: readonly NamedCharacter[]): Map<string, string> {
  const names = new Set(characters.flatMap((character) => [character.name, nameInScript(character)]).map(normalizeMentionText))
  return new Map(
    characters.map((character) => {
      const person = normalizeMentionText(character.persona ?? splitFormName(nameInScript(character))?.person)
      const isForm = character.persona ? person !== '' : names.has(person)
      return [character.id, isForm ? person : normalizeMentionText(nameInScript(character))]
    }),
  )
}

/** The same for places and things too, which belong to a person or to nobody: only their names tell what they are a form of. */
export function identifySubjects({ characters, scenes, props }: Pick<GeneratedScript, 'characters' | 'scenes' | 'props'>) {
  const things = [scenes, props].map((assets) => assets.map(({ id, name, proposedName }) => ({ id, name, proposedName })))
  return new Map(
    [characters, ...things].flatMap((assets, kind) =>
      [...identifyPersons(assets)].map(([id, subject]) => [id, `${kind}:${subject}`] as const),
    ),
  )
}

/** What the script called it when it was written. */
export function nameInScript({ name, proposedName }: Pick<GeneratedScriptAsset, 'name' | 'proposedName'>): string {
  return proposedName?.trim() || name
}

/** What its shots and prompts call it now. */
export function nameInShots(asset: Pick<GeneratedScriptAsset, 'name' | 'proposedName' | 'nameInShots'>): string {
  return asset.nameInShots ?? nameInScript(asset)
}

/** Without the forms that a shot doesn't show. Its texts go on calling the person by the bare name. */
export function keepShownForms(assetIds: readonly string[], shownIds: readonly string[], personOf: ReadonlyMap<string, string>): string[] {
  const shown = new Set(shownIds)
  const persons = new Set(shownIds.flatMap((id) => personOf.get(id) ?? []))
  return assetIds.filter((id) => shown.has(id) || !persons.has(personOf.get(id) ?? ''))
}

/** The characters as a shot shows them: lines that call a person by the bare name are spoken by the form that is seen. */
export function castOfShot(
  { characters }: Pick<GeneratedScript, 'characters'>,
  { referencedAssetIds = [] }: Partial<Pick<GeneratedScriptShot, 'referencedAssetIds'>>,
): Pick<GeneratedScript, 'characters'> {
  const personOf = identifyPersons(characters)
  const shownIds = referencedAssetIds.filter((id) => personOf.has(id))
  const cast = keepShownForms([...personOf.keys()], shownIds, personOf)
  const isOnlyForm = ({ id }: GeneratedScriptAsset) => cast.filter((other) => personOf.get(other) === personOf.get(id)).length === 1
  return {
    characters: characters.flatMap((character) => {
      if (!cast.includes(character.id)) return []
      const others = characters.filter((other) => other !== character && personOf.get(other.id) === personOf.get(character.id))
      if (others.length === 0 || !isOnlyForm(character)) return [character]
      const names = others.flatMap(({ name, proposedName, aliases = [] }) => [name, proposedName ?? '', ...aliases])
      return [{ ...character, aliases: [...(character.aliases ?? []), character.persona ?? '', ...names].filter(Boolean) }]
    }),
  }
}
