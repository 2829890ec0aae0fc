import { Upload } from 'lucide-react'
import { findDuplicateName, isDuplicateNameError, trimEntityName } from '#schema/entity-names'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import { readCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import { findNonOverlappingAssetNames, isSingleCharacter } from '#schema/prompts/mentions/asset-name-search'
import type { WorldAssetKind } from '#schema/records/world'
import { nameInShots } from '#schema/scripts/assets/character-forms'
import { listShotsWithFormerName } from '#schema/scripts/shots/former-names'
import { ASSET_KIND_ICONS, type AssetCollectionItem, AssetCollectionSection, CharacterVoiceSummary } from '../../asset-controls'
import { Button, ViewfinderCorners } from '../../foundation/controls'
import { localizeUserError } from '../../foundation/errors'
import { WithTooltip } from '../../foundation/overlays'
import { hoverRevealClassName } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import type { HomeSelection } from '../../library/collections/use-home-selection'
import { readScriptData } from '../../script-workflows/assets/prepare-assets'
import { renameScriptAsset, replaceScriptAssetImage } from '../../script-workflows/assets/single-asset-actions'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { selectWorldAssetImage } from '../../world-library/select-world-asset-image'
import { reportOperationError } from '../operation-notice'
import type { ScriptAssetCard } from './use-script-asset-cards'

interface ScriptAssetGroupProps {
  windowId: string
  kind: WorldAssetKind
  /** Of all kinds, since no two may share a name. */
  cards: readonly ScriptAssetCard[]
  selection: HomeSelection
  disabled: boolean
  onOpen: (asset: GeneratedScriptAsset) => void
  onAdd: () => void
}

const EMPTY_PROMPTS = { character: 'generateCharacter', scene: 'generateScene', prop: 'generateProp' } as const

/** The cards of one kind under their heading. */
export function ScriptAssetGroup({ windowId, kind, cards, selection, disabled, onOpen, onAdd }: ScriptAssetGroupProps) {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const Icon = ASSET_KIND_ICONS[kind]
  const assets = cards.map(({ asset }) => asset)
  const refuseName = () => reportOperationError(editor, t('common.validation.duplicateName'), t('common.validation.duplicateName'))

  async function rename(assetId: string, name: string) {
    try {
      const former = assets.find(({ id }) => id === assetId)
      await renameScriptAsset(editor, windowId, assetId, name)
      if (former) tellWhoSays(assetId, nameInShots(former), name)
    } catch (error) {
      if (isDuplicateNameError(error)) refuseName()
      else reportOperationError(editor, localizeUserError(error, t, 'common.errors.requestFailed'))
    }
  }

  /** Lines are the story's, and keep a name. So do all texts that may mean something else by it. */
  function tellWhoSays(assetId: string, former: string, name: string) {
    const script = readScriptData(editor, windowId)?.script
    if (!script) return
    const isWord = isSingleCharacter(former)
    const names = [former, name, ...cards.map(({ asset }) => asset.name)]
    const isSaid = (line = '') => findNonOverlappingAssetNames(line, names).some(({ label }) => label === former)
    const shots = isWord
      ? listShotsWithFormerName(script, assetId, former)
      : script.shots.filter(({ dialogueOrNarration }) => isSaid(dialogueOrNarration))
    if (shots.length === 0) return
    const message = t(`canvas.scriptDialog.assets.${isWord ? 'stillWritten' : 'stillSpoken'}`)
    appToast.info(interpolateMessage(message, { name: former, clips: shots.map(({ index }) => index).join(', ') }))
  }

  async function upload(assetId: string) {
    try {
      const file = await selectWorldAssetImage()
      if (file) await replaceScriptAssetImage(editor, windowId, assetId, file)
    } catch (error) {
      console.error('Script asset upload failed.', error)
      reportOperationError(editor, localizeUserError(error, t, 'worlds.assetDialog.feedback.uploadFailed'))
    }
  }

  function toItem({ asset, worldCard, isGenerating, isShown, ...look }: ScriptAssetCard): AssetCollectionItem {
    const { id } = asset
    const description = worldCard?.description || asset.summary || asset.visualDescription
    return {
      ...look,
      ...{ id, selectionId: id, selected: selection.ids.has(id), selectionActive: selection.active },
      title: worldCard?.entity.name ?? asset.name,
      imageFallback: (
        <>
          <ViewfinderCorners />
          <div className="grid justify-items-center gap-1.5 px-4 text-center text-xs text-fg-muted">
            <Icon />
            {!isShown && <p className="text-fg-secondary">{t('canvas.scriptDialog.assets.notShown')}</p>}
            <p>{t(`canvas.scriptDialog.assets.${EMPTY_PROMPTS[kind]}`)}</p>
          </div>
        </>
      ),
      metadata:
        worldCard?.kind === 'character' && readCharacterVoiceProfile(worldCard.entity.voiceProfile) ? (
          <CharacterVoiceSummary value={worldCard.entity.voiceProfile} compact />
        ) : (
          description && <span className="truncate">{description}</span>
        ),
      action: !disabled && !isGenerating && !selection.active && <UploadButton onClick={() => void upload(id)} />,
      titleEditable: !isGenerating,
      validateTitle: (name) => trimEntityName(name) !== '' && !findDuplicateName(assets, name, id),
      onInvalidTitle: refuseName,
      onRenameTitle: (name) => rename(id, name),
      onSelect: (click) => selection.activate(id, click, () => onOpen(asset)),
      onToggle: () => selection.toggle(id),
      onClick: () => onOpen(asset),
    }
  }

  return (
    <AssetCollectionSection
      {...{ kind, disabled, onAdd }}
      title={t(`canvas.scriptDialog.assets.${kind}s`)}
      addLabel={t('common.actions.new')}
      items={cards.filter(({ asset }) => asset.kind === kind).map(toItem)}
    />
  )
}

function UploadButton({ onClick }: { onClick: () => void }) {
  const label = useI18n().t('canvas.scriptDialog.assetEditor.upload')
  return (
    <WithTooltip tooltip={label} side="top">
      <Button type="button" variant="secondary" size="iconSm" aria-label={label} className={hoverRevealClassName} onClick={onClick}>
        <Upload />
      </Button>
    </WithTooltip>
  )
}
