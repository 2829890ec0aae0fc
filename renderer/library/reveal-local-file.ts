import type { WorkspaceRevealTarget } from '#bridge/local-store/workspace-folder'
import type { Translate } from '../foundation/texts/i18n'
import { localStore } from './local-store'

/** Shows where something is kept, in the file manager of the system. */
export async function revealLocalFile(target: WorkspaceRevealTarget): Promise<void> {
  const store = localStore()
  if (!store) throw new Error('Showing files requires the desktop app.')
  await store.revealLocalWorkspacePath(target)
}

/** What the users of this system call that. */
export function fileManagerRevealLabel(t: Translate): string {
  const { userAgent } = navigator
  if (userAgent.includes('Mac OS')) return t('localFiles.revealInFinder')
  return t(userAgent.includes('Windows') ? 'localFiles.revealInExplorer' : 'localFiles.revealInFiles')
}
