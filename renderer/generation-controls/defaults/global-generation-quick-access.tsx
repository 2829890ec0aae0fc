import { SlidersHorizontal } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../foundation/controls'
import { FloatingPanel, FloatingPanelContent, FloatingPanelTrigger } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useOpenProviderSettings } from '../../library/providers/provider-settings-link'
import { GlobalGenerationSettingsPanel } from './global-generation-settings-panel'

/** The rail's button with the default models. It stays open while one of its lists is in use. */
export function GlobalGenerationQuickAccess() {
  const { t } = useI18n()
  const [open, setOpen] = useState(false)
  const openProviderSettings = useOpenProviderSettings()
  const title = t('canvas.modelQuickAccess.title')
  return (
    <FloatingPanel openOn="hover-preview" open={open} onOpenChange={setOpen}>
      <FloatingPanelTrigger asChild>
        <Button type="button" variant="none" aria-label={title} title={t('canvas.modelQuickAccess.hint')} className="rail-button">
          <SlidersHorizontal size={20} />
        </Button>
      </FloatingPanelTrigger>
      <FloatingPanelContent side="right" align="end" sideOffset={12} collisionPadding={16} aria-label={title} className="w-88">
        <GlobalGenerationSettingsPanel
          showTitle
          enabled={open}
          onConfigureProviders={() => {
            setOpen(false)
            openProviderSettings()
          }}
        />
      </FloatingPanelContent>
    </FloatingPanel>
  )
}
