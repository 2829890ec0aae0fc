import { useEffect, useEffectEvent } from 'react'
import type { OverwrittenText } from '#bridge/local-store/worlds'
import type { WorldBundle } from '#schema/records/world'
import { useI18n } from '../../foundation/texts/i18n'
import { localStore } from '../local-store'
import { tellReplacedWork } from '../replaced-work/tell-replaced-work'
import { useActivateWorldAssetImageVersionMutation } from './world-asset-mutations'

/** While a world is open, its user hears which of its texts others have replaced, be it while it was closed. */
export function useOverwrittenTextsNotice(world: WorldBundle | null): void {
  const { t } = useI18n()
  const activation = useActivateWorldAssetImageVersionMutation()
  const tell = useEffectEvent(({ characters, scenes, props }: WorldBundle, texts: readonly OverwrittenText[]) => {
    const names = new Map([...characters, ...scenes, ...props].map(({ id, name }) => [id, name]))
    for (const { by, ...version } of texts) {
      const name = names.get(version.entityId)
      if (name !== undefined && by !== 'agent') tellReplacedWork(t, { by, names: [name], bringBack: () => activation.mutateAsync(version) })
    }
  })
  useEffect(() => {
    if (!world) return
    // What can't be read now is read with the world's next change.
    const read = async () => tell(world, (await localStore()?.takeOverwrittenTexts(world.world.id)) ?? [])
    read().catch((error: unknown) => console.error('[TovanStudio][worlds] reading replaced texts failed', error))
  }, [world])
}
