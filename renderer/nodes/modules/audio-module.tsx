import { createTovanAssetUrl } from '#schema/blob-hash'
import { numberOr, toText } from '#schema/record-reading'
import { useI18n } from '../../foundation/texts/i18n'
import { AudioFace } from '../cards/audio-faces'
import { NodeMediaUploadControl } from '../cards/node-card-buttons'
import { NodeCardScaffold } from '../cards/node-card-scaffold'
import { NodeMediaPlayer } from '../cards/node-media-player'
import type { NodeModuleProps } from '../../workbench/node-types/module-definition'

/** Plays a sound. */
export function AudioModule({ windowId, data, actions, state }: NodeModuleProps) {
  const { t } = useI18n()
  const blobHash = toText(data.audioBlobHash)
  const { requestMediaUpload, activateWindow } = actions
  const upload = requestMediaUpload && (() => requestMediaUpload(windowId, 'audio'))
  return (
    <NodeCardScaffold
      type="audio"
      media={
        blobHash && (
          <NodeMediaPlayer
            kind="audio"
            src={createTovanAssetUrl(blobHash)}
            active={state.mediaActive}
            durationHint={numberOr(data.durationSeconds, 0)}
            onSurfaceDoubleClick={activateWindow && (() => activateWindow(windowId))}
            placeholder={<AudioFace data={data} />}
          />
        )
      }
      overlay={upload && <NodeMediaUploadControl compact onUpload={upload} />}
      emptyLabel={t('canvas.nodeCards.emptyStates.audio')}
      emptyAction={upload && <NodeMediaUploadControl onUpload={upload} />}
    />
  )
}
