import type { RecycleBinItem } from '#bridge/local-store/workspace-folder'
import type { Translate } from '../../foundation/texts/i18n'

/** Where an item was kept, as the user knows the place: the shared scope's own label is only a folder's name. */
export const scopeName = ({ scope, scopeLabel }: RecycleBinItem, t: Translate): string =>
  scope === 'personal' ? scopeLabel : t('worlds.sync.localSharedMarker')
