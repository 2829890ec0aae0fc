import { useState } from 'react'
import { type AssetCard, findPrimaryAttachment } from '#interface-rules/world-assets/index'
import { Badge, Button } from '../../foundation/controls'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { useI18n } from '../../foundation/texts/i18n'
import { isBindingStale, isLibraryAvailable, resolveBindingStatus, resolveLibraryHint } from './binding-status'
import { type ManualBinding, ManualBindingForm } from './manual-binding-form'
import { useCharacterBinding } from './use-character-binding'

const TEXTS = 'worlds.assetDialog.volcengineLibrary'
const TONES: Record<string, 'brand' | 'warn' | 'error'> = { active: 'brand', stale: 'warn', foreign_account: 'warn', failed: 'error' }

/** Shows whether the video provider knows the character, and binds it by hand to an asset that the library already has. */
export function VolcengineCharacterLibrarySection({ asset, worldId }: { asset: AssetCard; worldId: string }) {
  const { t } = useI18n()
  const state = useCharacterBinding(worldId, asset)
  const [manualOpen, setManualOpen] = useState(false)
  const [manual, setManual] = useState<ManualBinding>({ assetId: '', characterType: 'virtual' })
  const image = findPrimaryAttachment(asset)
  if (!image) return null

  const { library, binding, pending } = state
  const isStale = isBindingStale(binding, image, asset.revision)
  const status = resolveBindingStatus(state, isStale)
  const hint = resolveLibraryHint(state)
  const bind = async () => {
    const shown = { attachmentId: image.id, attachmentRevision: image.revision, entityRevision: asset.revision, blobHash: image.blobHash }
    if (!(await state.bind({ worldId, characterId: asset.id, ...shown, ...manual }))) return
    setManualOpen(false)
    setManual({ ...manual, assetId: '' })
  }

  return (
    <section aria-label={t(`${TEXTS}.title`)} className="grid grid-cols-1 gap-2 text-xs text-fg-muted">
      <header className="flex items-center justify-between gap-2">
        <h3 className="font-semibold text-fg">{t(`${TEXTS}.title`)}</h3>
        <Badge tone={TONES[status]}>{t(`${TEXTS}.status.${status}`)}</Badge>
      </header>
      <p>{t(`${TEXTS}.description`)}</p>
      {binding?.asset?.externalAssetId && !isStale && (
        <p className="truncate">
          {t(`${TEXTS}.assetId`)} <code className="font-mono text-fg-secondary select-text">{binding.asset.externalAssetId}</code>
        </p>
      )}
      {status === 'foreign_account' && <p className="text-fg-warn">{t(`${TEXTS}.foreignAccountHint`)}</p>}
      {isLibraryAvailable(library) && <p>{t(`${TEXTS}.automaticHint`)}</p>}
      {manualOpen ? (
        <ManualBindingForm
          value={manual}
          loading={pending === 'bind'}
          onChange={setManual}
          onConfirm={() => void bind()}
          onCancel={() => setManualOpen(false)}
        />
      ) : (
        <>
          {hint && <p>{t(`${TEXTS}.${hint}`)}</p>}
          {binding?.characterType === 'real_person' && <p>{t(`${TEXTS}.realPersonHint`)}</p>}
          <div className="flex gap-2">
            <Button
              type="button"
              variant="secondary"
              size="sm"
              disabled={!library?.profileId || !library.configured}
              onClick={() => setManualOpen(true)}
            >
              {t(`${TEXTS}.actions.advancedBinding`)}
            </Button>
            {binding && status !== 'foreign_account' && <UnlinkButton loading={pending === 'unlink'} onConfirm={state.unlink} />}
          </div>
        </>
      )}
      {state.feedback && (
        <p role="status" className="text-fg">
          {state.feedback}
        </p>
      )}
    </section>
  )
}

function UnlinkButton({ loading, onConfirm }: { loading: boolean; onConfirm: () => Promise<unknown> }) {
  const { t } = useI18n()
  const [isAsking, setAsking] = useState(false)
  const label = t(`${TEXTS}.actions.unlink`)
  return (
    <>
      <Button type="button" variant="ghost" size="sm" loading={loading} onClick={() => setAsking(true)}>
        {label}
      </Button>
      <Confirmation
        open={isAsking}
        title={t(`${TEXTS}.unlinkTitle`)}
        description={t(`${TEXTS}.unlinkDescription`)}
        action={label}
        variant="danger"
        busy={loading}
        onClose={() => setAsking(false)}
        onConfirm={() => void onConfirm().then(() => setAsking(false))}
      />
    </>
  )
}
