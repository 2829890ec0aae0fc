import type { LocalStore } from '../store'

/**
 * Remembers whose content a long operation works on. The answered check is called before anything is written: it fails when
 * another account has signed in meanwhile, or when the workspace folder takes no changes any more.
 */
export function freezeLocalOperationAccess(store: LocalStore, { readOnly = false } = {}): () => void {
  if (!readOnly) store.assertWorkspaceWritable()
  const { userId } = store.getAccessContext()
  return () => {
    if (!readOnly) store.assertWorkspaceWritable()
    if (store.getAccessContext().userId !== userId) {
      throw new Error('Desktop account changed during this operation; retry in the intended account.')
    }
  }
}
