import type { JsonRecord } from '#schema/record-reading'
import type { CharacterRecord, EarlierTexts, SceneRecord, WorldAssetKind } from '#schema/records/world'
import { readJsonObject, toJsonText } from '../json-column'
import { tablesOf } from './world-assets'
import type { WorldConnection } from './world-connection'

/** The facts of an asset, in whose column its earlier texts have a place of their own: whoever reads the facts takes them for the present. */
export function readFactsColumn(text: string): { facts: JsonRecord; kept: Pick<CharacterRecord, 'earlierTexts'> } {
  const { earlierTexts, ...facts } = readJsonObject(text)
  return { facts, kept: Array.isArray(earlierTexts) ? { earlierTexts } : {} }
}

export const toFactsColumn = (facts: JsonRecord, { earlierTexts }: Pick<SceneRecord, 'earlierTexts'>): string =>
  toJsonText(earlierTexts ? { ...facts, earlierTexts } : facts)

/** Without a new revision: the asset says the same as before. */
export function storeEarlierTexts(connection: WorldConnection, kind: WorldAssetKind, entityId: string, earlierTexts: EarlierTexts[]): void {
  const column = kind === 'character' ? 'dna_json' : 'metadata_json'
  connection
    .prepare(
      `UPDATE ${tablesOf(kind).entities} SET ${column} = json_set(${column}, '$.earlierTexts', json(@earlierTexts)) WHERE id = @entityId`,
    )
    .run({ entityId, earlierTexts: JSON.stringify(earlierTexts) })
}
