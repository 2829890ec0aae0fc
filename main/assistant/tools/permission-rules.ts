import { type JsonRecord, readString } from '#schema/record-reading'
import { productionToolKind } from '#schema/records/production-tools'
import { listShotClips, listShotsToUndo } from '../../production-tools'
import type { LocalStore } from '../../store'
import { findChangedAsset, findWorldOfAsset } from './call-subjects'
import { needsPermission, requestedItems } from './tool-kinds'

/**
 * What a conversation may change without asking. A sentence in a story can make a model call anything, so other projects and
 * finished clips are the user's to give away.
 */
export class PermissionRules {
  readonly #store: LocalStore
  /** The conversation's own, those that it made, and those that the user has let it change. */
  readonly #projects: Set<string>

  constructor(store: LocalStore, ownProjectId: string) {
    this.#store = store
    this.#projects = new Set([ownProjectId])
  }

  /** Whatever the project. */
  mustAsk(tool: string, args: JsonRecord): boolean {
    return needsPermission(tool, args) || this.leavingClips(tool, args) !== undefined
  }

  /** Those that the call would change and that nobody has allowed yet. */
  otherProjects(tool: string, args: JsonRecord): string[] {
    if (productionToolKind(tool) === 'read') return []
    const named = [args, ...requestedItems(tool, args)].flatMap((item) => [...this.#projectsOf(item), ...this.#projectsOfWorld(tool, item)])
    return [...new Set(named)].filter((id) => !this.#projects.has(id))
  }

  allow(projectIds: readonly string[]): void {
    for (const id of projectIds) this.#projects.add(id)
  }

  #projectsOf(item: JsonRecord): string[] {
    const { production } = this.#store
    const shot = production.getShot(readString(item, 'shotId') ?? '')
    const episodes = [readString(item, 'episodeId'), shot?.episodeId].map((id) => id && production.getEpisode(id)?.episode.projectId)
    return [readString(item, 'projectId'), ...episodes].flatMap((id) => id || [])
  }

  /** A World that several projects use belongs to each of them. */
  #projectsOfWorld(tool: string, item: JsonRecord): string[] {
    const worldId = this.#findChangedWorld(tool, item)
    const users = this.#store.projects.listProjects().filter(({ activeWorldId }) => worldId && activeWorldId === worldId)
    return users.some(({ id }) => this.#projects.has(id)) ? [] : users.map(({ id }) => id)
  }

  #findChangedWorld(tool: string, item: JsonRecord): string | undefined {
    const worldId = readString(item, 'worldId')
    if (productionToolKind(tool) === 'generation') return item.targetAsset ? worldId : undefined
    // What changes a project or a shot only refers to the World.
    if (readString(item, 'projectId', 'episodeId', 'shotId')) return undefined
    const asset = findChangedAsset(item)
    return worldId ?? (asset && findWorldOfAsset(this.#store, asset))
  }

  /** The names of the finished clips that leave the film with their shots. */
  leavingClips(tool: string, args: JsonRecord): string[] | undefined {
    const episodeId = readString(args, 'episodeId')
    if (tool !== 'replace_episode_shots' || episodeId === undefined) return undefined
    const undoToken = readString(args, 'undoToken')
    try {
      const leaving = undoToken === undefined ? undefined : listShotsToUndo(this.#store, episodeId, undoToken)
      const clips = listShotClips(this.#store, episodeId, leaving)
      return clips.length > 0 ? clips.flatMap(({ title }) => title ?? []) : undefined
    } catch {
      // What a canvas holds that can't be read now may come back.
      return []
    }
  }
}
