/*
 * Shows the workspace title, a count of objects and cameras, and the buttons that take pictures.
 * The stage data supplies the camera ids, and the workspace state tells whether a picture can be
 * taken now. Both buttons end in the session's captureCameras, one with the ids of the whole
 * camera list and the other with the active camera alone.
 */
import { Aperture } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { DialogTitle, WithTooltip } from '../../foundation/overlays'
import { WorkspaceHeaderBar, WorkspaceHeaderIdentity } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { WORKBENCH_NODE_DEFINITIONS } from '../../workbench/node-types/node-definitions'
import { useStageData, useStageSession, useWorkspaceState } from './session-context'

export function StageHeader({ title }: { title: string }) {
  const { t } = useI18n()
  const { captureCameras } = useStageSession()
  const { objects, cameras, activeCameraId } = useStageData()
  const capturing = useWorkspaceState((state) => state.capturing)
  // The viewport handle is undefined until the 3D view has reported itself, and a running preview
  // export blocks captures too.
  const canCapture = useWorkspaceState((state) => state.viewport !== undefined && !state.exportingPreview)
  const summary = interpolateMessage(t('directorStage.workspace.summary'), { objects: objects.length, cameras: cameras.length })
  // With a single camera the button for all would add nothing, so it needs at least two. The span
  // gives the tooltip an element that still receives the pointer while the button inside is
  // disabled, which is when the hint about a missing camera matters.
  const actions = (
    <>
      {cameras.length > 1 && (
        <Button
          size="lg"
          variant="secondary"
          disabled={!canCapture || capturing}
          onClick={() => void captureCameras(cameras.map(({ id }) => id))}
        >
          {t('directorStage.capture.all')}
        </Button>
      )}
      <WithTooltip tooltip={!activeCameraId && t('directorStage.capture.needsCamera')}>
        <span>
          <Button
            size="lg"
            iconLeft={<Aperture size={16} />}
            loading={capturing}
            disabled={!canCapture || !activeCameraId}
            onClick={() => activeCameraId && void captureCameras([activeCameraId])}
          >
            {t('directorStage.capture.current')}
          </Button>
        </span>
      </WithTooltip>
    </>
  )
  // The dialog title is for screen readers, since the header bar shows the same text visibly.
  return (
    <>
      <DialogTitle className="sr-only">{title}</DialogTitle>
      <WorkspaceHeaderBar
        leading={<WorkspaceHeaderIdentity icon={WORKBENCH_NODE_DEFINITIONS['director-stage'].icon} title={title} description={summary} />}
        actions={actions}
        closeLabel={t('directorStage.workspace.close')}
      />
    </>
  )
}
