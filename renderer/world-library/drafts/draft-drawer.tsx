import type { DraftAsset } from '#schema/records/draft-asset'
import { Drawer, DrawerBody, DrawerContent, DrawerDescription, DrawerHeader, DrawerTitle } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useLastPresent } from '../../library/use-last-present'
import { DraftAssetCard, type DraftHandling } from './draft-asset-card'
import { draftAssetTitle } from './draft-assets'

interface DraftDrawerProps extends DraftHandling {
  draft: DraftAsset | null
  onClose: () => void
}

/** One draft at full size, over the cards. */
export function DraftDrawer({ draft, onClose, ...handling }: DraftDrawerProps) {
  const { t } = useI18n()
  const shown = useLastPresent(draft)
  return (
    <Drawer open={draft !== null} onOpenChange={(open) => !open && onClose()}>
      <DrawerContent closeLabel={t('common.actions.close')}>
        <DrawerHeader>
          <DrawerTitle className="truncate">{shown ? draftAssetTitle(shown, t) : t('worlds.drafts.title')}</DrawerTitle>
          <DrawerDescription className="sr-only">{t('worlds.drafts.subtitle')}</DrawerDescription>
        </DrawerHeader>
        <DrawerBody>{shown && <DraftAssetCard {...handling} draft={shown} presentation="detail" />}</DrawerBody>
      </DrawerContent>
    </Drawer>
  )
}
