import { useEffect, useEffectEvent, useRef } from 'react'
import type { AssetCard } from '#interface-rules/world-assets/index'
import { useI18n } from '../../foundation/texts/i18n'
import { tellDeletedElsewhere } from '../../library/projects/tell-deleted-elsewhere'
import type { EditedAsset } from './use-edited-asset'

/**
 * The open asset may go while somebody works on it: with its file, or by an agent or another device. What was typed stays open, since the
 * recycle bin may bring back what it belongs to.
 */
export function useDeletedAssetNotice({ asset, session, hasUnsavedChanges }: EditedAsset, isDeletedHere: boolean, close: () => void): void {
  const { t } = useI18n()
  const shown = useRef<AssetCard | null>(null)
  const leave = useEffectEvent(({ id, entity: { name } }: AssetCard) => {
    if (id !== session?.id || isDeletedHere) return
    tellDeletedElsewhere(t, name)
    if (!hasUnsavedChanges) close()
  })
  useEffect(() => {
    const gone = asset ? null : shown.current
    shown.current = asset
    if (gone) leave(gone)
  }, [asset])
}
