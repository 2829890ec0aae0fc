import { mayLeave } from '../foundation/use-before-leaving'

type Save = () => Promise<void>

const handlers = new Set<{ save: Save }>()
let stopListening: (() => void) | undefined

/** The main process waits for the save before it closes the window, ends the program or replaces it with a new version. */
export function registerUpdatePreparationHandler(save: Save): () => void {
  const handler = { save }
  if (handlers.size === 0) stopListening = window.tovan?.updates.onPrepareInstall(prepareRendererForDesktopUpdate)
  handlers.add(handler)
  return () => {
    if (handlers.delete(handler) && handlers.size === 0) stopListening?.()
  }
}

/** Fails with the first failure, but only after every handler has ended: the page may be gone right afterwards. */
export async function prepareRendererForDesktopUpdate(): Promise<void> {
  // The end of the user's session asks no page before. It saves what is being typed, and waits for nobody.
  mayLeave()
  const outcomes = await Promise.allSettled([...handlers].map(({ save }) => save()))
  const failed = outcomes.find((outcome) => outcome.status === 'rejected')
  if (failed) throw failed.reason
}
