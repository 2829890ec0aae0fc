import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { isRecord, type JsonRecord, readString, toList, toText } from '#schema/record-reading'
import { WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'
import type { LocalStore } from '../../store'

/** What a call that needs the user's permission would touch, by the names that the user knows. */
export function describeSubjects(store: LocalStore, args: JsonRecord, otherProjects: readonly string[] = []): string | undefined {
  const projects = store.projects.listProjects().filter(({ id }) => otherProjects.includes(id))
  return [...projects.map(({ name }) => name), ...listSubjects(store, args)].filter(Boolean).join('\n') || undefined
}

function listSubjects(store: LocalStore, args: JsonRecord): (string | undefined)[] {
  const path = args.destinationPath ?? args.filePath
  if (typeof path === 'string') return [path]
  const shot = store.production.getShot(readString(args, 'shotId') ?? '')
  const episode = store.production.getEpisode(readString(args, 'episodeId') ?? shot?.episodeId ?? '')?.episode.title
  const changed = findChangedAsset(args)
  const bundle = store.worlds.getWorld(readString(args, 'worldId') ?? (changed && findWorldOfAsset(store, changed)) ?? '')
  if (!bundle) return [episode]
  const targets = [changed, args, args.targetAsset, ...toList(args.assets)].filter(isRecord).filter(({ entityId }) => entityId)
  const known = WORLD_ASSET_KINDS.flatMap((kind) => listWorldEntities(bundle, kind))
  const assets = targets.map(({ entityId }) => known.find(({ id }) => id === entityId)?.name ?? toText(entityId))
  return [episode, bundle.world.name, assets.join(' · ')]
}

/** The asset that a call names by an id of its kind, such as `characterId`. What changes a project or a shot only refers to one. */
export function findChangedAsset(args: JsonRecord): { kind: WorldAssetKind; entityId: string } | undefined {
  if (readString(args, 'projectId', 'episodeId', 'shotId')) return undefined
  const kind = WORLD_ASSET_KINDS.find((candidate) => readString(args, `${candidate}Id`))
  return kind && { kind, entityId: readString(args, `${kind}Id`)! }
}

/** Nothing for one that doesn't exist, as the call itself will say. */
export function findWorldOfAsset(store: LocalStore, { kind, entityId }: { kind: WorldAssetKind; entityId: string }): string | undefined {
  try {
    return store.repositories.worlds.worldIdForEntity(kind, entityId)
  } catch {
    return undefined
  }
}
