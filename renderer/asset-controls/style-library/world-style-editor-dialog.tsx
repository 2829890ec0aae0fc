import { ArrowLeftRight, ChevronDown, ChevronUp, Palette, SlidersHorizontal } from 'lucide-react'
import { useState } from 'react'
import { isEqual } from '#schema/is-equal'
import { resolveWorldStyleVisualPrompt } from '#schema/prompts/assets/asset-style-projection'
import type { StyleForm } from '#interface-rules/styles/style-changes'
import { Badge, Button, Field, Input, Textarea } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { useUnsavedQuestion } from '../../foundation/overlays/use-unsaved-question'
import { useI18n } from '../../foundation/texts/i18n'
import { WorldStylePreviewMedia } from '../styles/world-style-preview-media'

export interface WorldStyleEditorDialogProps {
  open: boolean
  mode: 'create' | 'edit'
  form: StyleForm
  previewUrl?: string | undefined
  previewVideoPresetId?: string | undefined
  isDefault?: boolean
  isSaving: boolean
  onOpenChange: (open: boolean) => void
  onFormChange: (patch: Partial<StyleForm>) => void
  onSave: () => void
  onSetDefault?: (() => void) | undefined
  onBrowseLibrary: () => void
}

export function WorldStyleEditorDialog(props: WorldStyleEditorDialogProps) {
  const { t } = useI18n()
  const { open, form, isSaving, onOpenChange, onSetDefault } = props
  const isEditing = props.mode === 'edit'
  const name = form.name || t('worlds.styles.preview')
  const [opened, setOpened] = useState<StyleForm>()
  if (open !== (opened !== undefined)) setOpened(open ? form : undefined)
  const isEdited = opened !== undefined && !isEqual(form, opened)
  const { leave, question } = useUnsavedQuestion(isEdited, () => onOpenChange(false))
  return (
    <Dialog open={open} onOpenChange={leave}>
      <DialogContent className="max-h-[calc(100dvh-2rem)] max-w-3xl">
        <div className="flex items-start gap-4 pr-8">
          <DialogHeader className="flex-1">
            <DialogTitle className="flex items-center gap-2">
              <Palette size={18} className="text-fg-secondary" />
              {t(isEditing ? 'worlds.styles.editTitle' : 'worlds.styles.customCreateTitle')}
            </DialogTitle>
            <DialogDescription>
              {t(isEditing ? 'worlds.styles.editorDescription' : 'worlds.styles.customEditorDescription')}
            </DialogDescription>
          </DialogHeader>
          <Button type="button" variant="secondary" className="-mt-1.5" iconLeft={<ArrowLeftRight />} onClick={props.onBrowseLibrary}>
            {t('worlds.styles.switchStyle')}
          </Button>
        </div>
        <div className="flex items-start gap-5">
          <div className="grid w-52 flex-none gap-3">
            <div className="style-card aspect-9/16">
              <span className="style-card-picture">
                <WorldStylePreviewMedia alt={name} imageUrl={props.previewUrl} presetId={props.previewVideoPresetId} />
              </span>
              <span className="style-card-caption truncate font-semibold">{name}</span>
            </div>
            {isEditing && (
              <div className="flex min-h-7 flex-wrap items-center gap-2">
                {props.isDefault ? (
                  <Badge tone="brand">{t('worlds.styles.default')}</Badge>
                ) : (
                  onSetDefault && (
                    <Button type="button" variant="secondary" size="sm" disabled={isSaving} onClick={onSetDefault}>
                      {t('worlds.styles.setDefault')}
                    </Button>
                  )
                )}
                <Badge>{t(form.presetId ? 'worlds.styles.officialPreset' : 'worlds.styles.customStyle')}</Badge>
              </div>
            )}
          </div>
          <StyleFields form={form} onFormChange={props.onFormChange} />
        </div>
        <DialogFooter>
          <Button type="button" variant="secondary" onClick={() => onOpenChange(false)}>
            {t('common.actions.cancel')}
          </Button>
          <Button type="button" loading={isSaving} onClick={props.onSave}>
            {t('common.actions.save')}
          </Button>
        </DialogFooter>
        {question}
      </DialogContent>
    </Dialog>
  )
}

function StyleFields({ form, onFormChange }: Pick<WorldStyleEditorDialogProps, 'form' | 'onFormChange'>) {
  const { t, locale } = useI18n()
  const [advanced, setAdvanced] = useState(false)
  // An unchanged preset reads in the user's language. Anything else is shown as typed, with the blank that was typed last.
  const readable = resolveWorldStyleVisualPrompt({ ...form, locale: locale === 'zh' ? 'zh' : 'en' })
  const shownPrompt = readable && readable !== form.stylePrompt.trim() ? readable : form.stylePrompt
  const promptField = (
    <Field label={t('worlds.styles.prompt')}>
      <Textarea
        value={shownPrompt}
        placeholder={t('worlds.styles.promptPlaceholder')}
        className={form.presetId ? 'min-h-32' : 'min-h-40'}
        onChange={(event) => onFormChange({ stylePrompt: event.target.value })}
      />
    </Field>
  )
  return (
    <div className="grid min-w-0 flex-1 gap-4">
      <Field label={t('worlds.styles.name')}>
        <Input
          autoFocus
          value={form.name}
          placeholder={t('worlds.styles.namePlaceholder')}
          onChange={(event) => onFormChange({ name: event.target.value })}
        />
      </Field>
      {!form.presetId && promptField}
      <Button
        type="button"
        variant="ghost"
        className="justify-self-start"
        aria-expanded={advanced}
        iconLeft={<SlidersHorizontal />}
        iconRight={advanced ? <ChevronUp /> : <ChevronDown />}
        onClick={() => setAdvanced(!advanced)}
      >
        {t('worlds.styles.advancedSettings')}
      </Button>
      {advanced && form.presetId && promptField}
      {advanced && (
        <Field label={t('worlds.styles.negativePrompt')}>
          <Textarea
            value={form.negativePrompt}
            placeholder={t('worlds.styles.negativePromptPlaceholder')}
            // The style stops being the preset here, so what the user has read becomes its prompt.
            onChange={(event) => onFormChange({ negativePrompt: event.target.value, stylePrompt: shownPrompt })}
          />
        </Field>
      )}
    </div>
  )
}
