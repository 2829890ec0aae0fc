/*
 * Shows a button that opens the import dialog and, after an import, refreshes what the library has
 * cached. The dialog stays mounted beside the button and gets its open state from here.
 */
import { useQueryClient } from '@tanstack/react-query'
import { FolderInput } from 'lucide-react'
import { useState } from 'react'
import type { WorldBundle } from '#schema/records/world'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { invalidateWorld } from '../../library/worlds/world-cache'
import { useWorldsQuery } from '../../library/worlds/world-queries'
import { worldQueryKeys } from '../../library/worlds/world-query-keys'
import { WorldAssetImportDialog } from './world-asset-import-dialog'

/** The way to the assets of other worlds, where there are any. */
export function EntityImportAction({ bundle }: { bundle: WorldBundle }) {
  const { t } = useI18n()
  const cache = useQueryClient()
  // Until the list has loaded it is empty, which keeps the button hidden.
  const { data: worlds = [] } = useWorldsQuery()
  const [open, setOpen] = useState(false)
  // The list includes the target world itself, so one entry means there is nothing to import from;
  // the button needs at least two.
  return (
    <>
      {worlds.length > 1 && (
        <Button type="button" variant="secondary" iconLeft={<FolderInput />} onClick={() => setOpen(true)}>
          {t('worlds.import.entry')}
        </Button>
      )}
      <WorldAssetImportDialog
        open={open}
        targetBundle={bundle}
        worlds={worlds}
        onOpenChange={setOpen}
        onImported={({ imported }) => {
          // Both the world that received the copies and the list of worlds are marked stale, so
          // that the views refetch them.
          invalidateWorld(cache, bundle.world.id)
          void cache.invalidateQueries({ queryKey: worldQueryKeys.list })
          appToast.success(interpolateMessage(t('worlds.import.done'), { count: imported }))
        }}
      />
    </>
  )
}
