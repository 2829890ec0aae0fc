import type { Translate } from '../../foundation/texts/i18n'

/** What the system calls the program that shows its files. */
export function fileManagerName(t: Translate, platform = navigator.platform): string {
  if (platform.startsWith('Mac')) return t('projects.workspaceUpgrade.fileManagers.mac')
  return t(platform.startsWith('Win') ? 'projects.workspaceUpgrade.fileManagers.windows' : 'projects.workspaceUpgrade.fileManagers.other')
}
