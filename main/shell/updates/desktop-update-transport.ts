/*
 * Puts the release server and an optional mirror in order, picks the first whose feed names
 * exactly the expected package, and downloads from it. check() has to run before download(),
 * because it fills the list and the index from which the addresses are built. When a transfer
 * fails, the index moves on and the next server must pass the same feed check before it is asked
 * for the package. The index lasts between calls; check() sets it back to 0, and so does a
 * transfer that fails on the last server.
 */
import { failureMessage } from '#schema/generation/technical-message'
import { toRecord } from '#schema/record-reading'
import type { NetworkSession } from '../../platform/network'
import { downloadPackage } from './download-package'
import { parseReleaseFeed } from './release-feed'
import { type DesktopUpdatePackage, UNCACHED } from './release-manifest'
import type { ReleaseSettings } from './release-settings'
import type { UpdateTarget } from './update-target'

interface Deps {
  session: Pick<NetworkSession, 'fetch'>
  settings: Pick<ReleaseSettings, 'mirrorUrl' | 'regionUrl'>
  /** Where packages are kept. */
  folder: string
}

const REGION_LIMIT_MS = 2_500
const PROBE_LIMIT_MS = 4_000
const FEED_LIMIT_MS = 15_000
/**
 * With a look every 5 seconds, a stall is noticed between 45 and about 50 seconds after the last
 * new byte.
 */
const WATCH_MS = 5_000
const STALL_MS = 45_000

/** Finds a server that offers the signed package, and gets the package from it or from the next one. One call at a time. */
export class DesktopUpdateTransport {
  readonly #deps: Deps
  #sources: string[] = []
  #index = 0

  constructor(deps: Deps) {
    this.#deps = deps
  }

  /** Rejects when no server offers exactly this package. */
  async check(expected: DesktopUpdatePackage, releaseUrl: string): Promise<void> {
    this.#sources = await this.#orderSources(releaseUrl)
    this.#index = 0
    await this.#findSource(expected)
  }

  /** Resolves with the path of a package that has passed a check, which need not have been the last one. */
  async download(expected: DesktopUpdatePackage, signal: AbortSignal, onProgress: (bytes: number) => void): Promise<string> {
    for (;;) {
      if (signal.aborted) throw new Error('Update download cancelled.')
      try {
        // The await is needed: a bare return would let the rejection pass by this catch, and no
        // other server would be tried.
        return await this.#downloadFromSource(expected, signal, onProgress)
      } catch (error) {
        // A cancellation looks like a failed transfer; without this line it would start the next
        // server.
        if (signal.aborted) throw error
        if (!this.#advance(error)) {
          // By the user's next try the first server may be well again.
          this.#index = 0
          throw error
        }
      }
      await this.#findSource(expected)
    }
  }

  async #orderSources(releaseUrl: string): Promise<string[]> {
    const { mirrorUrl } = this.#deps.settings
    // A mirror with the same address would only ask the same server twice.
    if (!mirrorUrl || mirrorUrl === releaseUrl) return [releaseUrl]
    return (await this.#isMirrorNearer()) ? [mirrorUrl, releaseUrl] : [releaseUrl, mirrorUrl]
  }

  /**
   * Decides just the order. No region address, a timeout, an error status or unreadable JSON all
   * mean false, and the mirror stays second in line.
   */
  async #isMirrorNearer(): Promise<boolean> {
    const { session, settings } = this.#deps
    if (!settings.regionUrl) return false
    try {
      const response = await session.fetch(`${settings.regionUrl}/api/download-region`, {
        ...UNCACHED,
        signal: AbortSignal.timeout(REGION_LIMIT_MS),
      })
      return response.ok && toRecord(await response.json()).country === 'CN'
    } catch {
      return false
    }
  }

  async #findSource(expected: DesktopUpdatePackage): Promise<void> {
    for (;;) {
      try {
        return await this.#checkSource(expected)
      } catch (error) {
        if (!this.#advance(error)) throw error
      }
    }
  }

  async #checkSource(expected: DesktopUpdatePackage): Promise<void> {
    const { session } = this.#deps
    const url = `${this.#feedFolder(expected)}/${metadataFile(expected.target)}`
    // The short HEAD request passes over a dead server after 4 seconds instead of the 15 that the
    // feed itself may take.
    const probe = await session.fetch(url, { ...UNCACHED, method: 'HEAD', signal: AbortSignal.timeout(PROBE_LIMIT_MS) })
    if (!probe.ok) throw new Error(`Update feed unavailable: HTTP ${probe.status}.`)
    const response = await session.fetch(url, { ...UNCACHED, signal: AbortSignal.timeout(FEED_LIMIT_MS) })
    if (!response.ok) throw new Error(`Update feed unavailable: HTTP ${response.status}.`)
    const { version, files } = parseReleaseFeed(await response.text())
    const { fileName, sha512, sizeBytes } = expected
    // Name, hash and size must agree within one entry; matches spread over several files don't
    // count.
    const isOffered = files.some((file) => file.url === fileName && file.sha512 === sha512 && file.size === sizeBytes)
    if (version !== expected.version || !isOffered) throw new Error('Update feed does not match the signed package identity.')
    console.info('[TovanStudio][desktop-update] Selected download source', { origin: this.#origin, version })
  }

  async #downloadFromSource(expected: DesktopUpdatePackage, signal: AbortSignal, onProgress: (bytes: number) => void): Promise<string> {
    const stalled = new AbortController()
    let received = 0
    let lastProgress = performance.now()
    const watchdog = setInterval(() => {
      // Once all bytes are in, no more progress is due, so the time until downloadPackage ends
      // isn't taken for a stall.
      if (received < expected.sizeBytes && performance.now() - lastProgress >= STALL_MS)
        stalled.abort(new Error('The update download stalled.'))
    }, WATCH_MS)
    watchdog.unref()
    try {
      return await downloadPackage({
        session: this.#deps.session,
        url: new URL(`./${expected.fileName}`, `${this.#feedFolder(expected)}/`).href,
        expected,
        folder: this.#deps.folder,
        signal: AbortSignal.any([signal, stalled.signal]),
        onProgress(bytes) {
          // Only a higher count resets the clock; a report that repeats the same number doesn't
          // hide a stall.
          if (bytes > received) lastProgress = performance.now()
          received = bytes
          onProgress(bytes)
        },
      })
    } finally {
      clearInterval(watchdog)
    }
  }

  /** False after the last source. */
  #advance(failure: unknown): boolean {
    // With two servers, index 0 moves to 1 and the next failure returns false; with one, the first
    // failure does.
    if (this.#index + 1 >= this.#sources.length) return false
    const reason = failureMessage(failure)
    // Logged before the index moves, so that 'from' names the server that has failed.
    console.warn('[TovanStudio][desktop-update] Trying alternate source', { from: this.#origin, reason })
    this.#index += 1
    return true
  }

  /**
   * Follows the current index, so the same package gets a new address after #advance. Version
   * 1.2.9 for linux-x64 gives '/desktop/v1.2.9/linux-x64' behind the server's address.
   */
  #feedFolder({ version, target }: DesktopUpdatePackage): string {
    return `${this.#sources[this.#index]}/desktop/v${version}/${target}`
  }

  get #origin(): string {
    return new URL(this.#sources[this.#index]!).origin
  }
}

function metadataFile(target: UpdateTarget): string {
  if (target.startsWith('macos-')) return 'latest-mac.yml'
  // Any target that is neither macOS nor linux-x64 falls to 'latest.yml', a newly added one
  // included.
  return target === 'linux-x64' ? 'latest-linux.yml' : 'latest.yml'
}
