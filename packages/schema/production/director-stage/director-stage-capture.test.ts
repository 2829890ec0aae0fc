import { expect, test } from 'vitest'
import { normalizeDirectorStageData } from './director-stage'
import {
  type CaptureCanvasDocument,
  type CaptureCanvasWindow,
  type DirectorStageCapture,
  type DirectorStageCaptureAsset,
  persistDirectorStageCaptures,
} from './director-stage-capture'
import { touchDirectorStageCameras } from './director-stage-editing'
import { evaluateDirectorStageDataAtTime } from './director-stage-evaluation'
import { createDirectorStageCameraState } from './director-stage-output'

const stage = normalizeDirectorStageData({
  worldId: 'world_1',
  objects: [{ id: 'a', name: 'Ann' }],
  cameras: ['Cam 1', '远景', ''].map((name, index) => ({ id: `cam${index}`, name, contentVersion: 'v1', aspectRatioId: '9:16' })),
  timeline: { keyframes: [{ id: 'k', kind: 'camera', targetId: 'cam1', time: 0, fov: 20 }] },
})

function createWindow(id: string, changes: Partial<CaptureCanvasWindow> = {}): CaptureCanvasWindow {
  return {
    id,
    type: 'image-generation',
    x: 0,
    y: 0,
    width: 400,
    zIndex: 1,
    data: { prompt: '', worldId: 'former' },
    updatedAt: '',
    ...changes,
  }
}

/** A canvas with the stage on it, whose images are stored by pretending. */
function createCanvas(data: unknown = stage) {
  let created = 0
  const canvas = {
    document: {
      viewport: { zoom: 2 },
      windows: [createWindow('stage', { type: 'director-stage', x: 100, y: 50, zIndex: 7, data })],
      connections: [],
    } as CaptureCanvasDocument,
    assets: [] as DirectorStageCaptureAsset[],
    saves: 0,
    whileStoring: () => {},
    capture: (time: number | undefined, ...cameraIds: string[]): DirectorStageCapture[] => {
      const { cameras } = evaluateDirectorStageDataAtTime(stage, time ?? 0)
      return cameraIds.map((cameraId) => {
        const camera = cameras.find(({ id }) => id === cameraId)
        if (!camera) throw new Error('No camera')
        const cameraState = createDirectorStageCameraState(camera, time)
        return { dataUrl: 'data:', width: 1920, height: 1080, cameraId, cameraState, cameraContentVersion: 'v1', timelineTime: time }
      })
    },
    persist: (captures: DirectorStageCapture[]) =>
      persistDirectorStageCaptures(
        {
          projectId: 'project_1',
          getDocument: () => canvas.document,
          imageSize: { width: 500, height: 300 },
          createImageWindow: (position, zIndex) => createWindow(`image${(created += 1)}`, { ...position, zIndex }),
          storeGeneratedAsset: async (asset) => {
            canvas.assets.push(asset)
            canvas.whileStoring()
            return { blobHash: `sha256:${canvas.assets.length}`, mimeType: 'image/png', sizeBytes: 9, filePath: '/x.png' }
          },
          saveDocument: async (document) => {
            canvas.document = document
            canvas.saves += 1
          },
        },
        'stage',
        captures,
      ),
  }
  return canvas
}

test('captures become linked image nodes in the grid of their cameras', async () => {
  const agentWork = { signature: 'what undo goes back to' }
  const canvas = createCanvas({ ...stage, agentWork })
  const outputs = await canvas.persist(canvas.capture(undefined, 'cam0', 'cam2'))
  expect(outputs).toMatchObject([
    { windowId: 'image1', cameraId: 'cam0', blobHash: 'sha256:1' },
    { windowId: 'image2', cameraId: 'cam2', blobHash: 'sha256:2' },
  ])
  expect(canvas.assets.map(({ fileName }) => fileName)).toEqual(['director-stage-Cam-1.png', 'director-stage-camera-2.png'])
  const [stageWindow, first, second] = canvas.document.windows
  expect(stageWindow?.data).toMatchObject({ agentWork, captures: [{ cameraId: 'cam0', outputWindowId: 'image1' }, { cameraId: 'cam2' }] })
  expect([first, second]).toMatchObject([
    { x: 572, y: 50, zIndex: 8, title: 'Cam 1' },
    { x: 572, y: 422, zIndex: 9, title: '' },
  ])
  expect(first?.data).toMatchObject({
    prompt: '',
    worldId: 'world_1',
    status: 'complete',
    aspectRatioId: '9:16',
    imageUrl: 'tovan://blob/sha256:1',
    generationSource: {
      cameraIndex: 0,
      cameraCount: 3,
      spatialGuideDescription: 'Spatial actor marker map: A1 = "Ann" (adult man).',
      directorStageOutputWindowId: 'image1',
    },
  })
  expect(canvas.assets[0]?.generationSource).not.toHaveProperty('directorStageTimelineTime')
  expect(canvas.assets[0]?.generationSource).not.toHaveProperty('directorStageOutputWindowId')
  expect(canvas.document.connections).toMatchObject([
    { fromWindowId: 'stage', toWindowId: 'image1', owner: 'director-stage' },
    { fromWindowId: 'stage', toWindowId: 'image2' },
  ])
  expect(canvas.document).toHaveProperty('viewport', { zoom: 2 })
})

test("a camera's next capture takes over its node, never a copy of it", async () => {
  const canvas = createCanvas()
  await canvas.persist(canvas.capture(2.5, 'cam0'))
  const [stageWindow, image] = canvas.document.windows
  if (!stageWindow || !image) throw new Error('No image node')
  const copyLink = { id: 'link', fromWindowId: 'stage', toWindowId: 'copy', createdAt: '' }
  canvas.document = {
    windows: [stageWindow, { ...image, id: 'copy' }, { ...image, x: 9 }],
    connections: [copyLink, ...canvas.document.connections],
  }
  const outputs = await canvas.persist(canvas.capture(2.5, 'cam0', 'cam0'))
  expect(outputs.map(({ windowId }) => windowId)).toEqual(['image1', 'image1'])
  expect(canvas.document.windows.map(({ id, x }) => [id, x])).toEqual([
    ['stage', 100],
    ['copy', 572],
    ['image1', 9],
  ])
  expect(canvas.document.connections).toHaveLength(2)
  expect(canvas.document.windows[0]?.data).toMatchObject({ captures: [{ blobHash: 'sha256:3' }] })
  expect(canvas.document.windows[2]?.data).toMatchObject({ generationSource: { directorStageTimelineTime: 2.5 } })
})

test('a node of a stage without a world loses the world it had', async () => {
  const canvas = createCanvas({ ...stage, worldId: undefined })
  await canvas.persist(canvas.capture(0, 'cam0'))
  expect(canvas.document.windows[1]?.data).not.toHaveProperty('worldId')
})

type Canvas = ReturnType<typeof createCanvas>
const refusals: {
  name: string
  captures: (canvas: Canvas) => DirectorStageCapture[]
  meanwhile?: (canvas: Canvas) => void
  error: string
  stored: number
}[] = [
  { name: 'an empty batch', captures: () => [], error: 'Director Stage capture batch is empty.', stored: 0 },
  {
    name: 'a camera that is gone',
    captures: (canvas) => canvas.capture(0, 'cam0').map((capture) => ({ ...capture, cameraId: 'gone' })),
    error: 'Director Stage camera is unavailable.',
    stored: 0,
  },
  {
    name: 'a picture of another view than the camera has at that time',
    captures: (canvas) =>
      canvas.capture(0, 'cam0', 'cam1').map((capture) => ({ ...capture, cameraState: canvas.capture(0, 'cam0')[0]?.cameraState ?? '' })),
    error: 'Director Stage changed during capture. Capture the updated cameras again.',
    stored: 0,
  },
  {
    name: 'a stage edited while the images are stored',
    captures: (canvas) => canvas.capture(0, 'cam0'),
    meanwhile: (canvas) => {
      canvas.document = createCanvas(touchDirectorStageCameras(stage)).document
    },
    error: 'Director Stage changed during capture. Capture the updated cameras again.',
    stored: 1,
  },
  {
    name: 'a stage removed while the images are stored',
    captures: (canvas) => canvas.capture(0, 'cam0'),
    meanwhile: (canvas) => {
      canvas.document = { windows: [], connections: [] }
    },
    error: 'Director Stage source was removed during capture.',
    stored: 1,
  },
]
for (const { name, captures, meanwhile, error, stored } of refusals) {
  test(`${name} leaves the canvas as it is`, async () => {
    const canvas = createCanvas()
    canvas.whileStoring = () => meanwhile?.(canvas)
    await expect(canvas.persist(captures(canvas))).rejects.toThrow(new Error(error))
    expect([canvas.saves, canvas.assets.length]).toEqual([0, stored])
  })
}

test('a camera with a keyframe at time 0 is captured as posed there', async () => {
  const canvas = createCanvas()
  await expect(canvas.persist(canvas.capture(undefined, 'cam1'))).resolves.toHaveLength(1)
})
