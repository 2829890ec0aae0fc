/*
 * Puts a button with an icon in the rail and opens the details of the update in a popover beside
 * it. The update comes from the context and is reduced by `offeredUpdate` to a notice, a version
 * and a percentage; without one the component draws nothing. The notice picks both the label and
 * the icon, so the two agree.
 */
import { CircleAlert, CircleCheck, Download } from 'lucide-react'
import { Button, Spinner } from '../../foundation/controls'
import { Popover, PopoverContent, PopoverTrigger, WithTooltip } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { useInterfaceParts } from '../interface-parts'
import { useOptionalDesktopUpdate } from './desktop-update-context'
import './desktop-update.css'
import { DesktopUpdateProgress } from './desktop-update-progress'
import { type OfferedUpdate, offeredUpdate } from './update-notice'

/** Stands in the rail while a new version is on offer or on its way. */
export function DesktopUpdateIndicator() {
  const { t } = useI18n()
  const { DesktopUpdateDetails } = useInterfaceParts()
  // Outside a provider the context gives null, which `offeredUpdate` takes as nothing to tell, so
  // no separate check is needed here.
  const update = offeredUpdate(useOptionalDesktopUpdate())
  if (!update) return null
  // The notice is the last part of the text's key. The percentage is passed with each notice,
  // though only the downloading text has a place for it.
  const label = interpolateMessage(t(`desktopUpdate.notice.${update.notice}`), { version: update.version, percent: update.percent })
  return (
    <Popover>
      <WithTooltip tooltip={label} side="right">
        <PopoverTrigger asChild>
          <Button type="button" variant="none" aria-label={label} data-desktop-update-trigger="" className="rail-button">
            <UpdateIcon update={update} label={label} />
          </Button>
        </PopoverTrigger>
      </WithTooltip>
      <PopoverContent
        side="right"
        align="end"
        sideOffset={12}
        collisionPadding={16}
        aria-label={t('settings.generation.clientUpdate')}
        className="w-72"
      >
        <DesktopUpdateDetails />
      </PopoverContent>
    </Popover>
  )
}

/**
 * All six notices have a case, so the switch needs no default; a new member of `UpdateNotice`
 * needs one here as well as a text.
 */
function UpdateIcon({ update: { notice, percent }, label }: { update: OfferedUpdate; label: string }) {
  switch (notice) {
    case 'downloading':
      return <DesktopUpdateProgress progress={percent} label={label} />
    case 'installing':
    case 'preparing':
      return <Spinner size={20} />
    case 'failed':
      return <CircleAlert size={20} className="text-fg-danger" />
    case 'ready':
      return <CircleCheck size={20} className="text-fg-brand" />
    case 'available':
      return (
        <>
          <Download size={20} />
          <span className="desktop-update-dot" />
        </>
      )
  }
}
