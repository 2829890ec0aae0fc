import { createTovanAssetUrl } from '#schema/blob-hash'
import { numberOr, toRecord, toText } from '#schema/record-reading'
import { CutText } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { WORKBENCH_NODE_DEFINITIONS } from '../../workbench/node-types/node-definitions'
import { CanvasNodeCenterIcon } from '../cards/canvas-node-card'
import { NodeMediaUploadControl } from '../cards/node-card-buttons'
import { NodeCardScaffold } from '../cards/node-card-scaffold'
import { NodeMediaPlayer } from '../cards/node-media-player'
import type { NodeModuleProps } from '../../workbench/node-types/module-definition'

/** Plays a sound. */
export function AudioModule({ windowId, data, actions, state }: NodeModuleProps) {
  const { t } = useI18n()
  const blobHash = toText(data.audioBlobHash)
  const fileName = toText(toRecord(data.generationSource).originalFileName)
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
            placeholder={
              <div className="flex w-full min-w-0 flex-col items-center gap-2 px-14 text-node-audio">
                <CanvasNodeCenterIcon icon={WORKBENCH_NODE_DEFINITIONS.audio.icon} />
                {fileName && <CutText className="max-w-full text-node-sm text-fg-secondary">{fileName}</CutText>}
              </div>
            }
          />
        )
      }
      overlay={upload && <NodeMediaUploadControl compact onUpload={upload} />}
      emptyLabel={t('canvas.nodeCards.emptyStates.audio')}
      emptyAction={upload && <NodeMediaUploadControl onUpload={upload} />}
    />
  )
}
