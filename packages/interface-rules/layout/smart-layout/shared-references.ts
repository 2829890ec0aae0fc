import { collectBy } from './collect-by'
import { DisjointSets } from './disjoint-sets'
import { isReferenceUnit, type LayoutUnit, SCRIPT_STAGE, type UnitLink } from './layout-units'

/** Productions belong together when they share this many references, and this part of the shorter list. */
const MIN_SHARED = 2
const MIN_SHARED_PART = 0.4

/** For the productions of scripts that share references, by their roots, which of them stand together. */
export function resolveSharedReferenceAlignmentGroups(
  unitsByWorkflow: ReadonlyMap<string, readonly LayoutUnit[]>,
  sets: DisjointSets,
  links: readonly UnitLink[],
): Map<string, string> {
  const references = new Map<string, Set<string>>()
  for (const [root, units] of unitsByWorkflow) {
    if (units.some(({ stage }) => stage === SCRIPT_STAGE)) references.set(root, new Set())
  }
  for (const { from, to, fromWindowId, toWindowId } of links) {
    if (isReferenceUnit(from)) references.get(sets.find(to.id))?.add(fromWindowId)
    if (isReferenceUnit(to)) references.get(sets.find(from.id))?.add(toWindowId)
  }

  const aligned = new DisjointSets()
  const candidates = [...references].filter(([, assets]) => assets.size >= MIN_SHARED)
  for (const [index, [root, assets]] of candidates.entries()) {
    for (const [otherRoot, otherAssets] of candidates.slice(index + 1)) {
      const shared = [...assets].filter((id) => otherAssets.has(id)).length
      if (shared >= MIN_SHARED && shared / Math.min(assets.size, otherAssets.size) >= MIN_SHARED_PART) aligned.join(root, otherRoot)
    }
  }
  const groups = collectBy(references.keys(), (root) => aligned.find(root))
  return new Map([...groups].filter(([, roots]) => roots.length > 1).flatMap(([id, roots]) => roots.map((root) => [root, id])))
}
