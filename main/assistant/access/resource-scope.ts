import { abortable } from './abortable'

const ASSISTANT_CLEANUP_TIMEOUT_MS = 1000

/** Closes what a connection owns, the newest first. One that fails or hangs holds up no other. */
export class AssistantResourceScope {
  readonly #disposers: { cleanup: () => unknown; after: boolean }[] = []
  #closing: Promise<void> | undefined

  /** `after` is for what the others still use while they close. */
  own<Resource>(resource: Resource, dispose: (resource: Resource) => unknown, after = false): Resource {
    const cleanup = () => dispose(resource)
    if (this.#closing) {
      void disposeBriefly(cleanup)
      throw new Error('AGENT_BUSY_OR_ENDED')
    }
    this.#disposers.push({ cleanup, after })
    return resource
  }

  close(): Promise<void> {
    this.#closing ??= Promise.resolve().then(async () => {
      const disposers = this.#disposers.splice(0).reverse()
      for (const phase of [false, true]) {
        await Promise.all(disposers.filter(({ after }) => after === phase).map(({ cleanup }) => disposeBriefly(cleanup)))
      }
    })
    return this.#closing
  }
}

async function disposeBriefly(cleanup: () => unknown): Promise<void> {
  try {
    await abortable(Promise.resolve(cleanup()), AbortSignal.timeout(ASSISTANT_CLEANUP_TIMEOUT_MS))
  } catch (error) {
    console.warn('[TovanStudio][assistant-cleanup]', error instanceof Error ? error.name : 'failed')
  }
}
