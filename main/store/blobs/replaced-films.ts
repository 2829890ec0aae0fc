import { isRecord, type JsonRecord, readString, toList, toRecord } from '#schema/record-reading'
import type { StoreCore } from '../store-core'
import type { BlobReclamation } from './blob-reclamation'
import { collectSyncBlobHashes } from './collect-blob-hashes'

/** Of each film the time at which a composition let go of it. */
const REPLACED_FILMS_KEY = 'media.replaced_films'

/** A film is as large as all its clips together, so one that an edit or a newer export has replaced doesn't stay for good. */
export function noteReplacedFilms(core: StoreCore, stored: JsonRecord | null, document: JsonRecord): void {
  const replaced = listCompositions(stored).flatMap((before) => {
    const after = listCompositions(document).find(({ id }) => id === before.id)
    if (!after || after.data === before.data) return []
    const shown = new Set(listFilms(after))
    return listFilms(before).filter((film) => !shown.has(film))
  })
  if (replaced.length > 0) noteFilms(core, replaced)
}

/** They go with the next start, unless something shows them then. */
export function noteFilms({ repositories: { settings } }: StoreCore, films: readonly string[]): void {
  const now = new Date().toISOString()
  settings.setJson(REPLACED_FILMS_KEY, {
    ...toRecord(settings.getJson(REPLACED_FILMS_KEY)),
    ...Object.fromEntries(films.map((film) => [film, now])),
  })
}

/** Those of earlier runs: the undo steps of this one may still bring theirs back. */
export function listReplacedFilms({ repositories: { settings } }: StoreCore): string[] {
  const start = new Date(performance.timeOrigin).toISOString()
  return Object.entries(toRecord(settings.getJson(REPLACED_FILMS_KEY))).flatMap(([film, time]) => (String(time) < start ? film : []))
}

/** Leaves those that nothing shows any more to whoever deletes unused media. `kept` are the blobs of the recycle bin. */
export function releaseReplacedFilms(core: StoreCore, reclamation: BlobReclamation, kept: Iterable<string>): void {
  const films = listReplacedFilms(core)
  const { canvasDocuments, settings } = core.repositories
  core.write(() => {
    const shown = new Set([...kept, ...reclamation.listActiveMediaBlobHashes()])
    // Deleted projects may be restored.
    const projectIds = core.db.prepare<[], string>('SELECT id FROM projects WHERE deleted_at IS NOT NULL').pluck().all()
    for (const { document } of canvasDocuments.listNaming(projectIds, films)) collectSyncBlobHashes(document, shown)
    const release = core.db.prepare(`DELETE FROM blob_workspace_refs WHERE blob_hash = ? AND reference_type = 'stored_asset'`)
    for (const film of films) if (!shown.has(film)) release.run(film)
    const others = Object.entries(toRecord(settings.getJson(REPLACED_FILMS_KEY))).filter(([film]) => !films.includes(film))
    settings.setJson(REPLACED_FILMS_KEY, Object.fromEntries(others))
  }, 'none')
}

const listCompositions = (document: JsonRecord | null) =>
  toList(document?.windows)
    .filter(isRecord)
    .filter(({ type }) => type === 'composition')

const listFilms = ({ data }: JsonRecord) =>
  [data, ...toList(toRecord(data).exportHistory)].flatMap((made) => readString(made, 'resultBlobHash') ?? [])
