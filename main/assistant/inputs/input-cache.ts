/*
 * Prepares a manifest's text and media once and hands out the same result while the files behind
 * it stay as they are. The key covers owner, project and manifest, and the signature covers the
 * files on disk, so a changed file misses under an unchanged key. A lookup takes its entry out of
 * the map and a finished preparation puts it back at the end, which leaves the longest unused at
 * the front for eviction. Abort, account and project are checked again after each wait.
 */
import { stat } from 'node:fs/promises'
import type { AssistantInputManifest } from '#schema/records/assistant-inputs'
import { fingerprint } from '../../db'
import type { LocalStore } from '../../store'
import { assistantStyleImages, requireAttachment, requireInputFile, requireListedProject } from './input-files'
import { type PreparedAssistantInput, prepareAssistantInput } from './prepare-input'

const MAX_ENTRIES = 6
/**
 * Limits a single entry as well as the sum, counting text and encoded media together.
 */
const MAX_CHARACTERS = 24 * 1024 * 1024

/** Keeps one account's latest preparations, so that a retry doesn't render and encode the same media again. */
export class AssistantInputCache {
  /** In the order of their last use. */
  readonly #entries = new Map<string, { input: PreparedAssistantInput; signature: string }>()
  /**
   * Undefined means that no owner is set yet, while null can itself be an owner.
   */
  #owner: string | null | undefined

  async prepare(
    store: LocalStore,
    projectId: string,
    manifest: AssistantInputManifest | undefined,
    signal: AbortSignal,
  ): Promise<PreparedAssistantInput & { cacheHit: boolean }> {
    const owner = store.getAccessContext().userId
    // Must come before the assignment below, because clear also resets the owner.
    if (owner !== this.#owner) this.clear()
    this.#owner = owner
    const check = () => {
      signal.throwIfAborted()
      if (store.getAccessContext().userId !== owner) throw new Error('AGENT_ACCESS_CHANGED')
      requireListedProject(store, projectId, 'AGENT_ACCESS_CHANGED')
    }
    // Runs before the early return, so a message without inputs still fails once it is aborted.
    check()
    if (!manifest) return { text: '', media: [], cacheHit: false }

    const key = fingerprint([owner, projectId, manifest])
    const signature = await signFiles(store, projectId, manifest)
    check()
    const known = this.#entries.get(key)
    // Taken out before preparing, so a failed preparation leaves no outdated entry behind.
    this.#entries.delete(key)
    const cacheHit = known?.signature === signature
    const input = cacheHit ? known.input : await prepareAssistantInput(store, projectId, manifest, signal)
    check()
    // A larger input is still returned. Kept at the end of the map, it would make #evict drop the
    // entries before it and then itself.
    if (sizeOf(input) <= MAX_CHARACTERS) this.#entries.set(key, { input, signature })
    this.#evict()
    return { ...input, cacheHit }
  }

  clear(): void {
    this.#entries.clear()
    this.#owner = undefined
  }

  #evict(): void {
    // Goes from the longest unused on and measures again each time. With seven small entries the
    // first is deleted, and the second round returns.
    for (const key of this.#entries.keys()) {
      const size = [...this.#entries.values()].reduce((sum, { input }) => sum + sizeOf(input), 0)
      if (this.#entries.size <= MAX_ENTRIES && size <= MAX_CHARACTERS) return
      this.#entries.delete(key)
    }
  }
}

/** Changes with any of the manifest's files, and fails when one may no longer be shown. */
async function signFiles(store: LocalStore, projectId: string, { attachments, mentions }: AssistantInputManifest): Promise<string> {
  // The attachment is passed whole, so that its hash is compared with the stored one.
  for (const attachment of attachments) requireAttachment(store, projectId, attachment)
  const isStyleImage = assistantStyleImages(store)
  const hashes = [...attachments.flatMap((one) => [one.blobHash, one.textBlobHash]), ...mentions.map((one) => one.blobHash)]
  // A file used twice is looked at once.
  const files = [...new Set(hashes.filter(Boolean))].map(async (blobHash) => {
    const { filePath } = requireInputFile(store, blobHash, isStyleImage)
    const { size, mtimeMs, ino } = await stat(filePath).catch(() => Promise.reject(new Error('AGENT_INPUT_UNAVAILABLE')))
    return [blobHash, filePath, size, mtimeMs, ino]
  })
  return fingerprint(await Promise.all(files))
}

function sizeOf({ text, media }: PreparedAssistantInput): number {
  return media.reduce((sum, { data }) => sum + data.length, text.length)
}
