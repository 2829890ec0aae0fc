import { CloudDownload, CloudOff, TriangleAlert } from 'lucide-react'
import { useI18n } from '../texts/i18n'
import './media.css'

const NOTES = {
  coming: { Icon: CloudDownload, CloudOff, text: 'common.mediaComing' },
  unsent: { Icon: CloudOff, text: 'common.mediaUnsent' },
  missing: { Icon: TriangleAlert, text: 'common.pictureMissing' },
} as const

/** Tells why there is no picture in its place, in words where there is room for them. */
export function MediaNote({ reason }: { reason: keyof typeof NOTES }) {
  const { t } = useI18n()
  const { Icon, text } = NOTES[reason]
  return (
    <span className="media-note">
      <Icon size={16} />
      <span>{t(text)}</span>
    </span>
  )
}
