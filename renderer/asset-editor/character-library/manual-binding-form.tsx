import type { VolcengineCharacterBinding } from '#schema/records/character-binding'
import { Button, Field, Input, Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'

const TEXTS = 'worlds.assetDialog.volcengineLibrary'

export interface ManualBinding {
  assetId: string
  characterType: VolcengineCharacterBinding['characterType']
}

export interface ManualBindingFormProps {
  value: ManualBinding
  loading: boolean
  onChange: (value: ManualBinding) => void
  onConfirm: () => void
  onCancel: () => void
}

export function ManualBindingForm({ value, loading, onChange, onConfirm, onCancel }: ManualBindingFormProps) {
  const { t } = useI18n()
  return (
    <div className="grid grid-cols-2 gap-2">
      <Field label={t(`${TEXTS}.assetId`)}>
        <Input
          autoFocus
          placeholder="asset-..."
          spellCheck={false}
          value={value.assetId}
          onChange={({ target }) => onChange({ ...value, assetId: target.value })}
        />
      </Field>
      <Field label={t(`${TEXTS}.characterType.label`)}>
        <Select
          value={value.characterType}
          onValueChange={(type) => onChange({ ...value, characterType: type as ManualBinding['characterType'] })}
        >
          <SelectTrigger>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value="virtual">{t(`${TEXTS}.characterType.virtual`)}</SelectItem>
            <SelectItem value="real_person">{t(`${TEXTS}.characterType.realPerson`)}</SelectItem>
          </SelectContent>
        </Select>
      </Field>
      {value.characterType === 'real_person' && <p className="col-span-full">{t(`${TEXTS}.realPersonHint`)}</p>}
      <div className="col-span-full flex justify-end gap-2">
        <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
          {t('common.actions.cancel')}
        </Button>
        <Button type="button" variant="secondary" size="sm" disabled={!value.assetId.trim()} loading={loading} onClick={onConfirm}>
          {t(`${TEXTS}.actions.confirmBinding`)}
        </Button>
      </div>
    </div>
  )
}
