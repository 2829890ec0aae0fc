/*
 * Walks the canvas document of each project and counts the strings that name a selected asset. A
 * string counts only if it stands directly under one of the reference keys and is among the
 * selected ids. The results per project are then summed, with assets that several projects use
 * counted once.
 */
import { isRecord } from '../record-reading'

/** Members that name a world asset. */
const REFERENCE_KEYS = ['entityId', 'worldEntityId', 'promotedEntityId', 'id']

export interface WorldAssetReferenceAudit {
  projectCount: number
  /**
   * Counts repeats: an asset named twice in one project adds two here, but one to
   * `referencedAssetCount`.
   */
  referenceCount: number
  referencedAssetCount: number
}

/** How much of the projects' canvases still refers to the assets that are about to be deleted. */
export function auditWorldAssetReferences(
  selections: readonly { entityId: string }[],
  projects: readonly { projectId: string; document: unknown }[],
): WorldAssetReferenceAudit {
  const targets = new Set(selections.map(({ entityId }) => entityId))
  // Projects without a hit are dropped here, so the length of what remains is the project count.
  const found = projects
    .map(({ document }) => collectWorldAssetReferenceIds(document, targets))
    .filter(({ referenceCount }) => referenceCount > 0)
  // The ids are distinct only within their project, so another set is needed across projects.
  return {
    projectCount: found.length,
    referenceCount: found.reduce((sum, { referenceCount }) => sum + referenceCount, 0),
    referencedAssetCount: new Set(found.flatMap(({ entityIds }) => entityIds)).size,
  }
}

function collectWorldAssetReferenceIds(value: unknown, targets: ReadonlySet<string>): { entityIds: string[]; referenceCount: number } {
  const entityIds = new Set<string>()
  let referenceCount = 0
  // `key` is the member name under which the item was found.
  const visit = (item: unknown, key?: string): void => {
    if (typeof item === 'string') {
      if (key === undefined || !REFERENCE_KEYS.includes(key) || !targets.has(item)) return
      entityIds.add(item)
      referenceCount += 1
    } else if (Array.isArray(item)) {
      // Entries are visited without a key: a string in a list never counts, while an object in it
      // is searched like any other.
      for (const entry of item) visit(entry)
    } else if (isRecord(item)) {
      for (const [name, member] of Object.entries(item)) visit(member, name)
    }
  }
  visit(value)
  return { entityIds: [...entityIds], referenceCount }
}
