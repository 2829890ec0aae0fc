import { type JsonRecord, readString, toList, toRecord } from '#schema/record-reading'
import type { WorldAssetKind } from '#schema/records/world'
import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import type { LocalStore } from '../../store'

/** What a call that needs the user's permission would touch, by the names that the user knows. */
export function describeSubjects(store: LocalStore, args: JsonRecord, otherProjects: readonly string[] = []): string | undefined {
  const projects = store.projects.listProjects().filter(({ id }) => otherProjects.includes(id))
  return [...projects.map(({ name }) => name), ...listSubjects(store, args)].filter(Boolean).join('\n') || undefined
}

function listSubjects(store: LocalStore, args: JsonRecord): (string | undefined)[] {
  const path = args.destinationPath ?? args.filePath
  if (typeof path === 'string') return [path]
  const episode = store.production.getEpisode(readString(args, 'episodeId') ?? '')?.episode.title
  const bundle = store.worlds.getWorld(readString(args, 'worldId') ?? '')
  if (!bundle) return [episode]
  const assets = toList(args.assets).map((asset) => {
    const { kind, entityId } = toRecord(asset)
    return listWorldEntities(bundle, kind as WorldAssetKind).find(({ id }) => id === entityId)?.name ?? String(entityId)
  })
  return [episode, bundle.world.name, assets.join(' · ')]
}
