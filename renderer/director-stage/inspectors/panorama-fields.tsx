/*
 * Chooses the panorama image around the stage, from a list or from an uploaded file, and adjusts
 * its rotation and radius. Both ways of picking an image end in the same choose step, which starts
 * it with default placement. An upload is first saved as an asset, so the stage refers to it by
 * its hash and asset address. The sliders appear only while there is a panorama.
 */
import { Image, ImageUp } from 'lucide-react'
import { useState } from 'react'
import { createTovanAssetUrl } from '#schema/blob-hash'
import type { DirectorStagePanorama } from '#schema/production/director-stage/director-stage'
import { Button } from '../../foundation/controls'
import { ChoiceSelect } from '../../foundation/controls/choice-select'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { pickBrowserFile } from '../../library/asset-files/pick-files'
import { storeGeneratedAsset } from '../../library/asset-files/stored-asset-files'
import { blobToDataUrl } from '../../workbench/clipboard/clipboard-image'
import { SliderField, toDegrees, toRadians } from './inspector-fields'
import { InspectorGroup } from './inspector-parts'

export type PanoramaOption = Pick<DirectorStagePanorama, 'imageUrl' | 'name' | 'blobHash'>

interface PanoramaFieldsProps {
  panorama: DirectorStagePanorama | undefined
  options: readonly PanoramaOption[]
  onChange: (panorama: DirectorStagePanorama | undefined) => void
}

/**
 * Stands for no panorama in the select. It has no entry in the offered map, so choosing it looks
 * up undefined, which clears the panorama.
 */
const NONE = 'none'

export function PanoramaFields({ panorama, options, onChange }: PanoramaFieldsProps) {
  const { t } = useI18n()
  const [importing, setImporting] = useState(false)
  // Keyed by image address, so an image appears once. The current panorama is added last: it stays
  // selectable when the options lack it, and if they have it, it keeps their position in the list
  // but uses its own name.
  const offered = new Map([...options, ...(panorama?.imageUrl ? [panorama] : [])].map((option) => [option.imageUrl, option]))
  // The defaults come after the spread and win over values the option may carry, so picking an
  // image discards the earlier rotation and radius.
  const choose = (option: PanoramaOption | undefined) => onChange(option && { ...option, rotation: 0, radius: 60 })

  async function upload() {
    const file = await pickBrowserFile(['png', 'jpg', 'jpeg', 'webp'])
    // Closing the picker without a file ends here, before the button starts to show as loading.
    if (!file) return
    setImporting(true)
    // A failed import shows a toast and leaves the panorama as it was. The loading state ends
    // either way.
    await importPanorama(file)
      .then(choose, (error) => appToast.errorFrom(error, t('directorStage.errors.panoramaImport')))
      .finally(() => setImporting(false))
  }

  return (
    <InspectorGroup icon={Image} label={t('directorStage.scene.panorama')}>
      <ChoiceSelect
        label={t('directorStage.scene.panorama')}
        value={panorama?.imageUrl || NONE}
        choices={[NONE, ...offered.keys()]}
        nameOf={(imageUrl) => offered.get(imageUrl)?.name ?? t('directorStage.scene.noPanorama')}
        onChange={(imageUrl) => choose(offered.get(imageUrl))}
      />
      <Button variant="secondary" iconLeft={<ImageUp size={16} />} loading={importing} onClick={() => void upload()}>
        {t('directorStage.scene.uploadPanorama')}
      </Button>
      {panorama && (
        <>
          <SliderField
            label={t('directorStage.scene.panoramaRotation')}
            value={Math.round(toDegrees(panorama.rotation))}
            {...{ min: 0, max: 360, step: 1 }}
            onChange={(degrees) => onChange({ ...panorama, rotation: toRadians(degrees) })}
          />
          <SliderField
            label={t('directorStage.scene.panoramaRadius')}
            value={panorama.radius}
            {...{ min: 10, max: 500, step: 10 }}
            onChange={(radius) => onChange({ ...panorama, radius })}
          />
        </>
      )}
    </InspectorGroup>
  )
}

/**
 * The name comes from the file, and PNG is assumed when the browser reports no type for it.
 */
async function importPanorama(file: File): Promise<PanoramaOption> {
  const dataUrl = await blobToDataUrl(file)
  const { blobHash } = await storeGeneratedAsset({ kind: 'image', mimeType: file.type || 'image/png', dataUrl, fileName: file.name })
  return { blobHash, imageUrl: createTovanAssetUrl(blobHash), name: file.name }
}
