/*
 * Chooses the panel beside the 3D view from the selection: an object, a camera, or the stage
 * settings when neither is found. Values are shown as evaluated at the playhead, and edits go back
 * through the session with the id of the shown target. Deletions do not happen here; they put a
 * question into the workspace state, which StageQuestions shows and carries out.
 */
import { useI18n } from '../../foundation/texts/i18n'
import { CameraCaptures } from '../inspectors/camera-captures'
import { CameraInspector } from '../inspectors/camera-inspector'
import { ObjectInspector } from '../inspectors/object-inspector'
import type { PanoramaOption } from '../inspectors/panorama-fields'
import { SceneInspector } from '../inspectors/scene-inspector'
import { useStageData, useStageSession, useWorkspaceState } from './session-context'
import { findPosed } from './workspace-state'

/** Edits whatever is selected, as it is posed at the playhead; else the stage itself. */
export function StageInspector({ panoramaOptions }: { panoramaOptions: readonly PanoramaOption[] }) {
  const { t } = useI18n()
  const session = useStageSession()
  const data = useStageData()
  // Without a selection the time below stays 0, so playback does not re-render the stage settings
  // on its account.
  const selected = useWorkspaceState((state) => state.selected)
  // Ten times a second is enough for sliders that follow the playback.
  const time = useWorkspaceState(({ selected, playing, timelineTime }) =>
    !selected ? 0 : playing ? Math.floor(timelineTime * 10) / 10 : timelineTime,
  )
  const pendingCaptures = useWorkspaceState((state) => state.pendingCaptures)
  const sending = useWorkspaceState((state) => state.sending)
  // During playback 2.57 s is read as 2.5 s, while a paused playhead is used exactly, so the
  // values shown then belong to the very moment being edited.
  const { object, camera } = findPosed(data, selected, time)
  // The key on the camera panel remounts it for another camera, so local state inside cannot carry
  // over from the previous one. Pending captures come from the workspace state, published ones
  // from the stage data.
  return (
    <aside aria-label={t('directorStage.inspector.title')} className="flex min-h-0 flex-col border-l border-border">
      {object ? (
        <ObjectInspector
          object={object}
          onUpdate={(patch) => session.updateObject(object.id, patch)}
          onDuplicate={() => session.duplicateObject(object.id)}
          onDelete={() => session.set({ question: { kind: 'deleteObject' } })}
        />
      ) : camera ? (
        <CameraInspector
          key={camera.id}
          camera={camera}
          captures={
            <CameraCaptures
              {...{ camera, pendingCaptures, sending }}
              publishedCaptures={data.captures}
              onPreview={(imageUrl) => session.set({ capturePreview: { imageUrl, label: camera.name } })}
              onSend={(capture) => void session.sendPending(capture)}
              onDelete={(capturedAt) => session.set({ question: { kind: 'deleteCapture', cameraId: camera.id, capturedAt } })}
            />
          }
          onUpdate={(patch) => session.updateCamera(camera.id, patch)}
          onApplyMotionPreset={session.applyCameraMotionPreset}
          onDuplicate={() => session.duplicateCamera(camera.id)}
          onDelete={() => session.set({ question: { kind: 'deleteCamera' } })}
        />
      ) : (
        <SceneInspector stage={data.stage} panoramaOptions={panoramaOptions} onUpdateStage={session.updateStage} />
      )}
    </aside>
  )
}
