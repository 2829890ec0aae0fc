import '../../renderer/all-texts'
import '../page.css'
import { createRoot } from 'react-dom/client'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { createInitialDirectorStageData } from '#schema/production/director-stage/director-stage'
import { createDirectorStageObject } from '#schema/production/director-stage/director-stage-editing'
import { createDirectorStageObjectPathKeyframes } from '#schema/production/director-stage/director-stage-motion'
import { stageSessionOf } from '../../renderer/director-stage/stage-sessions'
import { DirectorStageWorkspace } from '../../renderer/director-stage/workspace/director-stage-workspace'
import { TooltipProvider } from '../../renderer/foundation/overlays'
import { I18nProvider } from '../../renderer/foundation/texts/i18n'
import { createTestEditor } from '../../renderer/workbench/editor/test-editor'
import { createPlainScene } from './plain-scene'

const [ACTORS, PATH_METERS, DURATION] = [20, 10, 10]
const [WARM_UP_MS, PLAY_MS] = [1000, 3000]

const objects = Array.from({ length: ACTORS }, (_, index) => createDirectorStageObject('actor', 'adult_male', index, `Actor ${index + 1}`))
const keyframes = objects.flatMap((actor) => {
  const [x, y, z] = actor.transform.position
  return createDirectorStageObjectPathKeyframes(
    actor,
    [
      [x, y, z],
      [x, y, z - PATH_METERS],
    ],
    DURATION,
  )
})
const data = { ...createInitialDirectorStageData(), objects, timeline: { duration: DURATION, loop: true, keyframes } }
const session = stageSessionOf(createTestEditor({ windows: [createSampleWindow({ id: 'stage', type: 'director-stage', data })] }), 'stage')
let playPlainScene: Awaited<ReturnType<typeof createPlainScene>>

// The grid is the only thing made of lines, and both draw it once a frame.
let frames = 0
WebGL2RenderingContext.prototype.drawArrays = new Proxy(Reflect.get(WebGL2RenderingContext.prototype, 'drawArrays'), {
  apply(draw, context, parameters) {
    if (parameters[0] === WebGL2RenderingContext.LINES) frames++
    Reflect.apply(draw, context, parameters)
  },
})

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

async function show() {
  createRoot(document.getElementById('root')!).render(
    <I18nProvider>
      <TooltipProvider>
        <DirectorStageWorkspace session={session} title="Crowd" worldCharacters={[]} panoramaOptions={[]} onClose={() => {}} />
      </TooltipProvider>
    </I18nProvider>,
  )
  while (!session.get().viewport) await wait(50)
  session.toggleTimeline()
  await wait(WARM_UP_MS)
  playPlainScene = await createPlainScene(objects, document.querySelector('canvas')!.getBoundingClientRect())
}

async function countFrames() {
  await wait(WARM_UP_MS)
  const [before, began] = [frames, performance.now()]
  await wait(PLAY_MS)
  return { count: frames - before, ms: performance.now() - began }
}

async function measure(stop: () => void) {
  const { count, ms } = await countFrames()
  stop()
  return ms / count
}

function playStage() {
  session.seek(0)
  session.togglePlayback()
  return measure(session.togglePlayback)
}

Object.assign(window, {
  show,
  playStage,
  playPlain: () => measure(playPlainScene(PATH_METERS / DURATION)),
  countIdleFrames: async () => (await countFrames()).count,
})
