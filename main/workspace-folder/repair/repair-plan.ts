/*
 * Turns recovery sources, ordered from the latest, into a plan that restores only what is absent.
 * Worlds come first, because drafts, projects and production rows are rewritten through the ids
 * chosen for them. Copies of a project are then ranked, the best one is planned unless the project
 * or its restored twin is present, and the others add only media versions. Ids are hashes of
 * content and identity, which is how a later run recognises what an earlier one restored. The
 * planner keeps the growing plan and the world ids as state and is used for a single run.
 */
import { isBlobHash } from '#schema/blob-hash'
import { PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import type { WorldBundle } from '#schema/records/world'
import { rewriteJsonValue } from '#schema/worlds/reference-rewriting'
import { withoutExecutableGeneration } from '../../store/packages/executable-generation'
import { listShownCanvasMedia } from '../../store/canvas/shown-canvas-media'
import { withoutForeignProductionReferences } from '../../store/packages/production-references'
import type { WorkspaceSilentRepairPlan } from '../../store/repair/silent-repair-application'
import {
  createWorkspaceScopeCache,
  rewriteWorkspaceScopeCache,
  type Row,
  type WorkspaceScopeCache,
} from '../../store/folders/workspace-scope-cache'
import { recoveryRecordName } from '../recovery'
import { contentFingerprint, isValidRow, listNestedIds, validatedProduction, withoutExecutableProduction } from './repair-content'
import type { RepairProjectEntry, RepairSource } from './repair-sources'

export interface RepairPlanInput {
  /**
   * Goes into each generated id, so the same content repaired under another identity gets other
   * ids.
   */
  identity: string
  /** The latest first. */
  sources: readonly RepairSource[]
  /** The keys of the projects and worlds that the store or the folder has, its recycle bin included. */
  present: ReadonlySet<string>
  worlds: readonly WorldBundle[]
}

interface Candidate {
  entry: RepairProjectEntry
  source: RepairSource
  /**
   * Undefined when the source has no production rows or when they failed validation.
   */
  cache: WorkspaceScopeCache | undefined
}

type Ids = Map<string, string>

export function entityKey({ workspaceId, id }: { workspaceId: string; id: string }): string {
  // Encoded as a JSON pair, so no character within an id can blur the border between the two
  // parts.
  return JSON.stringify([workspaceId, id])
}

/**
 * What only the sources hold. It gets ids that follow from its content: the same in every attempt, and apart from those whose
 * deletion the cloud has heard of. Nothing in it can start a generation.
 */
export function planWorkspaceSilentRepair(input: RepairPlanInput): WorkspaceSilentRepairPlan {
  return new RepairPlanner(input).plan()
}

class RepairPlanner {
  readonly #input: RepairPlanInput
  readonly #plan: WorkspaceSilentRepairPlan = { projects: [], worlds: [], mediaVersions: [], productionCaches: [], worldDrafts: [] }
  /** For each world that is present or planned, what its ids are from now on. */
  readonly #worldIds = new Map<string, Ids>()

  constructor(input: RepairPlanInput) {
    this.#input = input
  }

  /**
   * Three steps that depend on each other: settle the worlds, find the projects that exist
   * already, then plan the rest. The second must cover all candidates before the third begins.
   */
  plan(): WorkspaceSilentRepairPlan {
    const { sources, worlds, present } = this.#input
    for (const bundle of [...worlds, ...sources.flatMap((source) => source.worlds)]) {
      const key = entityKey(bundle.world)
      // The first bundle with a key decides, and the caller's worlds are listed before those of
      // the sources.
      if (this.#worldIds.has(key)) continue
      // A world that is present keeps its ids: each maps to itself, which marks it as known to the
      // later steps.
      if (present.has(key)) this.#worldIds.set(key, new Map(listNestedIds(bundle).map((id) => [id, id])))
      else {
        // Absent under its own id, the world may have been restored before. If its repair id is
        // present, references are led there; if not, it stays unregistered, which tells
        // #planWorlds to restore it.
        const ids = this.#createWorldIds(bundle)
        if (present.has(entityKey({ ...bundle.world, id: ids.get(bundle.world.id) ?? '' }))) this.#worldIds.set(key, ids)
      }
    }
    // Done for all sources before any project, since a project's active world may come from
    // another source than the project.
    const replacements = new Map(sources.map((source) => [source, this.#planWorlds(source)]))

    const candidates = sources.flatMap((source) => source.projects.map((entry) => this.#toCandidate(entry, source))).sort(compareCandidates)
    const targets = new Map<string, string>()
    for (const candidate of candidates) {
      const { project } = candidate.entry
      // Looks for the project under its own id and under the id that this copy would be restored
      // with.
      const id = [project.id, this.#projectId(candidate)].find((known) => present.has(entityKey({ ...project, id: known })))
      // An older copy may be the one restored earlier. With copies A and B, where B's repair id is
      // present, the target is B's, and A isn't planned as a second project.
      if (id && !targets.has(entityKey(project))) targets.set(entityKey(project), id)
    }
    for (const candidate of candidates) {
      const key = entityKey(candidate.entry.project)
      // The map is copied because #planProject adds ids that concern this project alone.
      const target = targets.get(key) ?? this.#planProject(candidate, new Map(replacements.get(candidate.source)))
      // From here on, lower-ranked copies of the same project find a target and add only their
      // versions.
      targets.set(key, target)
      this.#planVersions(candidate.entry, target)
    }
    // Reversing lets the first of equal versions win, as later entries overwrite earlier ones in
    // the map. [a1, b, a2] is reversed to [a2, b, a1], leaves a1 and b in the map, and comes out
    // as [b, a1].
    const distinctVersions = new Map(this.#plan.mediaVersions.toReversed().map((version) => [version.id, version]))
    return { ...this.#plan, mediaVersions: [...distinctVersions.values()].reverse() }
  }

  #repairId(kind: string, seed: string): string {
    // The kind is part of the hash as well as of the prefix, so equal seeds of different kinds
    // don't share a hash.
    return `${kind}_repair_${contentFingerprint([this.#input.identity, kind, seed]).slice(0, 32)}`
  }

  #createWorldIds(bundle: WorldBundle): Ids {
    // The fingerprint leaves out timestamps and the like, so copies that differ only there get the
    // same ids.
    const signature = contentFingerprint(bundle)
    const ids = new Map(listNestedIds(bundle).map((id) => [id, this.#repairId('entity', `${signature}:${id}`)]))
    // The nested ids include the world's own, which was given an `entity` id the line before; this
    // replaces it with a `world` id.
    return ids.set(bundle.world.id, this.#repairId('world', signature))
  }

  /** The first source that holds a world decides which version of it is restored. */
  #planWorlds(source: RepairSource): Ids {
    // Collects the ids of all worlds of this source; its projects start from this map.
    const replacements: Ids = new Map()
    for (const bundle of source.worlds) {
      const known = this.#worldIds.get(entityKey(bundle.world))
      const ids = known ?? this.#createWorldIds(bundle)
      for (const [from, to] of ids) replacements.set(from, to)
      // Only worlds that are neither present nor planned yet enter the plan.
      if (!known) this.#plan.worlds.push(rewriteJsonValue(bundle, replacements))
      // Makes later sources that hold the same world use these ids instead of planning it again.
      this.#worldIds.set(entityKey(bundle.world), ids)
    }
    for (const draft of source.worldDrafts) this.#planDraft(draft, source, replacements)
    return replacements
  }

  #planDraft(draft: Row, { worlds, sourceKey }: RepairSource, replacements: Ids): void {
    // Both worlds are looked up in the draft's own source. A draft needs its home there and no
    // project; a promoted world may be missing, but if found must share the home's workspace.
    const [home, promoted] = [draft.world_id, draft.promoted_world_id].map((id) => worlds.find(({ world }) => world.id === id)?.world)
    if (!home || draft.project_id !== null || (promoted && promoted.workspaceId !== home.workspaceId)) return
    // A malformed draft is dropped with a warning, so that it can't hold up the rest of the
    // repair.
    if (typeof draft.id !== 'string' || draft.id === '' || !isValidRow(draft)) {
      return console.warn('[workspace-silent-repair] Ignoring malformed optional World draft', sourceKey, home.id, draft.id)
    }
    // Seeded with the id its world has from now on. The map is copied, so the draft's id doesn't
    // reach the projects' replacements.
    const ids = new Map(replacements).set(draft.id, this.#repairId('draft', `${replacements.get(home.id)}:${draft.id}`))
    this.#plan.worldDrafts.push(
      ...rewriteWorkspaceScopeCache(createWorkspaceScopeCache({ world_draft_assets: [draft] }), ids).world_draft_assets,
    )
  }

  #toCandidate(entry: RepairProjectEntry, source: RepairSource): Candidate {
    const { productionCache, project } = entry
    // Checked against the worlds of the source and of the input together. If the rows fail, the
    // project itself is still restored, without them.
    const cache = productionCache && validatedProduction(productionCache, project, [...source.worlds, ...this.#input.worlds])
    if (productionCache && !cache)
      console.warn('[workspace-silent-repair] Ignoring invalid optional production cache', source.sourceKey, project.id)
    return { entry, source, cache }
  }

  /**
   * Depends on project, document and production rows. The cache's project rows are left out, so a
   * difference found only there doesn't change the id.
   */
  #projectId({ entry: { project, document }, cache }: Candidate): string {
    return this.#repairId(
      'project',
      `${contentFingerprint({ project, document })}:${contentFingerprint(cache && { ...cache, projects: [] })}`,
    )
  }

  #planProject(candidate: Candidate, ids: Ids): string {
    const { entry, cache } = candidate
    const { workspaceId, activeWorldId } = entry.project
    const id = this.#projectId(candidate)
    // The active world isn't among this source's worlds, so its ids are taken from the shared map,
    // if another source or the caller has it.
    const worldIds =
      activeWorldId && !ids.has(activeWorldId) ? this.#worldIds.get(entityKey({ workspaceId, id: activeWorldId })) : undefined
    for (const [from, to] of worldIds ?? []) ids.set(from, to)
    ids.set(entry.project.id, id)
    for (const row of Object.values(cache ?? {}).flat<Row[][]>()) {
      // Ids that are mapped already, such as the project's own, keep their replacement. New ones
      // are seeded with the project's new id, so equal row ids in two projects stay apart.
      if (typeof row.id === 'string' && !ids.has(row.id)) ids.set(row.id, this.#repairId('production', `${id}:${row.id}`))
    }
    // Foreign references must go first, because the test compares former ids with the keys of the
    // map, and after the rewriting these are gone from the document.
    const document = withoutExecutableGeneration(
      rewriteJsonValue(
        withoutForeignProductionReferences(entry.document, (known) => ids.has(known)),
        ids,
      ),
    )
    // Later fields override the copied ones. An active world without a replacement becomes null
    // rather than pointing to nothing.
    const project = {
      ...entry.project,
      id,
      documentStorageKey: PROJECT_DOCUMENT_STORAGE_PREFIX + id,
      activeWorldId: ids.get(activeWorldId ?? '') ?? null,
    }
    this.#plan.projects.push({ project, document })
    if (cache)
      this.#plan.productionCaches.push({
        projectId: id,
        workspaceId,
        cache: withoutExecutableProduction(rewriteWorkspaceScopeCache(cache, ids)),
      })
    return id
  }

  /** Every copy of a project adds to the histories of its nodes, also what they showed then. */
  #planVersions({ project, document, mediaVersions }: RepairProjectEntry, projectId: string): void {
    // Versions recorded in the source precede those derived from the document, so of two that get
    // the same id the recorded one is kept.
    for (const version of [...mediaVersions, ...(document ? listShownCanvasMedia(project, document) : [])]) {
      if (!isBlobHash(version.blobHash)) continue
      // The same blob in the same window gives the same id from whichever copy it comes, which
      // lets plan() merge the histories.
      const id = this.#repairId('version', `${projectId}:${version.windowId}:${version.blobHash}`)
      // `isCurrent` is only a default that the version may override, while id, project and the
      // generation links are set regardless of what it says.
      this.#plan.mediaVersions.push({ isCurrent: false, ...version, id, projectId, generationRunId: null, generationTaskId: null })
    }
  }
}

/** The copy of a project that is restored comes first. */
function compareCandidates(one: Candidate, other: Candidate): number {
  // In order of weight: having a document, coming from a recovery record, the time of capture, the
  // project's last update, the number of production rows. A date that can't be parsed counts as 0,
  // the oldest.
  const ranks = ({ entry, source, cache }: Candidate) => [
    Number(entry.document !== null),
    Number(source.sourceKey.endsWith(recoveryRecordName)),
    Date.parse(source.capturedAt) || 0,
    Date.parse(entry.project.updatedAt) || 0,
    Object.values(cache ?? {}).flat().length,
  ]
  const own = ranks(one)
  // Other minus own sorts higher ranks first. Own [1, 0, 5] against [1, 1, 3] gives [0, 1, -2];
  // the first difference is 1, so the other goes first although its third rank is lower.
  const difference = ranks(other).map((rank, index) => rank - (own[index] ?? 0))
  // With all ranks equal, the source key decides, so the order doesn't depend on how the sources
  // were listed.
  return difference.find((value) => value !== 0) ?? one.source.sourceKey.localeCompare(other.source.sourceKey)
}
