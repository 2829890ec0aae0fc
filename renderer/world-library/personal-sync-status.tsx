/*
 * Shows how a world stands with personal sync, and lets the user turn sync on while the world is
 * only on this device. The status is read from the sync bridge through a query, and each change
 * that the bridge reports makes the query stale so that it is read again. Turning sync on needs a
 * confirmation first; its outcome comes back through the same query, so the component keeps no
 * status of its own.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { CloudOff } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { TovanApi } from '#bridge/contract'
import { Button } from '../foundation/controls'
import { useI18n } from '../foundation/texts/i18n'
import { appToast } from '../foundation/toasts'
import { worldQueryKeys } from '../library/worlds/world-query-keys'
import { Confirmation } from '../foundation/overlays/confirmation'

const statusKey = (worldId: string) => ['personal-sync', 'world-status', worldId]

/** Whether a world is on the account's other devices too. */
export function PersonalSyncStatus({ worldId }: { worldId: string }) {
  const sync = window.tovan?.sync
  const { t } = useI18n()
  const cache = useQueryClient()
  const [confirming, setConfirming] = useState(false)
  // Until the first answer the status reads 'pending', so the button for a local world doesn't
  // flash up on a synced one.
  const { data: status = 'pending' } = useQuery({
    queryKey: statusKey(worldId),
    // Without the bridge the world counts as 'local_only', because a query function must not give
    // undefined.
    queryFn: () => sync?.getEntityStatus('world', worldId) ?? 'local_only',
  })
  // The effect returns what onDidChange gives back, so React ends the old subscription before it
  // listens for another world.
  useEffect(() => sync?.onDidChange(() => void cache.invalidateQueries({ queryKey: statusKey(worldId) })), [sync, cache, worldId])
  const enablePersonalSync = useMutation({
    mutationFn: (service: TovanApi['sync']) => service.enableWorld(worldId),
    onSuccess: () => {
      setConfirming(false)
      appToast.success(t('worlds.sync.personalCopyCreated'))
      void cache.invalidateQueries({ queryKey: worldQueryKeys.all })
    },
    onError: (failure) => appToast.errorFrom(failure, t('worlds.cloud.error')),
    // Runs after a failure too, so the label follows what the bridge says and not what the call
    // was meant to do.
    onSettled: () => void cache.invalidateQueries({ queryKey: statusKey(worldId) }),
  })
  return (
    <>
      {status === 'local_only' ? (
        <Button type="button" variant="plain" size="sm" iconLeft={<CloudOff />} onClick={() => setConfirming(true)}>
          {t('worlds.sync.status.localOnly')}
        </Button>
      ) : (
        <span role="status" className="px-2 text-xs text-fg-muted">
          {t(`worlds.sync.status.${status}`)}
        </span>
      )}
      <Confirmation
        open={confirming}
        title={t('worlds.sync.enableTitle')}
        description={t('worlds.sync.enableDescription')}
        action={t('worlds.sync.enableConfirm')}
        variant="default"
        busy={enablePersonalSync.isPending}
        onConfirm={() => sync && enablePersonalSync.mutate(sync)}
        onClose={() => setConfirming(false)}
      />
    </>
  )
}
