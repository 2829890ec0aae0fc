import { Cloud, KeyRound } from 'lucide-react'
import { useContext } from 'react'
import { GENERATION_MODES, type GenerationMode } from '#schema/generation/media-requests'
import { isOneOf } from '#schema/record-reading'
import { Badge, classNames, Segment, Segments, Select, SelectContent, SelectItem, SelectTrigger } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { AuthContext } from '../../library/account/account-context'
import { useCloudConfigured } from '../../library/account/use-cloud-configured'
import { ControlTooltip } from '../control-tooltip'
import './model-selector.css'

export interface GenerationModeSwitchProps {
  mode: GenerationMode
  /** Both modes are always offered; the host decides what choosing the cloud does for somebody who is signed out. */
  onModeChange: (mode: GenerationMode) => void
  disabled?: boolean
  appearance?: 'select' | 'segmented'
  variant?: 'plain' | 'default' | 'filled'
  /** As wide as its label, not as its place. */
  adaptiveWidth?: boolean
  showIcon?: boolean
  tooltip?: string | undefined
}

const MODES = {
  local_byok: { Glyph: KeyRound, label: 'canvas.prompt.generationModes.local' },
  cloud: { Glyph: Cloud, label: 'canvas.prompt.generationModes.cloud' },
} as const

export function GenerationModeSwitch({
  mode,
  onModeChange,
  disabled = false,
  appearance = 'select',
  variant = 'plain',
  adaptiveWidth = false,
  showIcon = true,
  tooltip,
}: GenerationModeSwitchProps) {
  const { t } = useI18n()
  const account = useContext(AuthContext)
  const hasCloud = useCloudConfigured()
  const noCloud = hasCloud ? null : <Badge>{t('auth.noCloud.badge')}</Badge>
  const label = t('canvas.prompt.generationModes.label')
  function choose(value: string) {
    // Without a cloud the account's dialog says so, and leads to the user's own keys.
    if (value === 'cloud' && !hasCloud) account?.openDialog()
    else if (isOneOf(GENERATION_MODES, value)) onModeChange(value)
  }
  const choice = { value: mode, disabled, onValueChange: choose }

  if (appearance === 'segmented') {
    return (
      <Segments {...choice} aria-label={label} className={classNames(!adaptiveWidth && 'w-full *:flex-auto')}>
        <Segment value="cloud">
          {showIcon && <Cloud />}
          {t('canvas.modelQuickAccess.modes.cloud')}{' '}
          {noCloud ?? <Badge tone="brand">{t('canvas.modelQuickAccess.selectModes.recommended')}</Badge>}
        </Segment>
        <Segment value="local_byok">
          {showIcon && <KeyRound />}
          {t('canvas.modelQuickAccess.modes.local')}
        </Segment>
      </Segments>
    )
  }

  const face = ({ Glyph, label: name }: (typeof MODES)[GenerationMode]) => (
    <span className="model-identity">
      {showIcon && <Glyph size={14} className="model-tile" />}
      {t(name)}
    </span>
  )
  return (
    <Select {...choice} variant={variant} size="sm">
      <ControlTooltip content={tooltip} className={adaptiveWidth ? 'flex-none' : 'w-full'}>
        <SelectTrigger aria-label={label} className="model-trigger">
          {face(MODES[mode])}
        </SelectTrigger>
      </ControlTooltip>
      <SelectContent>
        {Object.entries(MODES).map(([value, entry]) => (
          <SelectItem key={value} value={value}>
            <span className="flex items-center gap-2">
              {face(entry)}
              {value === 'cloud' && noCloud}
            </span>
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
