/*
 * Runs the render worker without the rest of the studio: a server gives out the built page, hidden
 * windows open it, and the worker sends jobs to them. One capture is checked by the colours of
 * single pixels, and a second job that must fail shows that the worker still answers afterwards.
 * The page has to be built into `dist/page` beforehand.
 */
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { normalizeDirectorStageData } from '#schema/production/director-stage/director-stage'
import { makeMedia } from '../main/media/test-media'
import { InterfaceServer } from '../main/platform/page-server/interface-server'
import { withScriptPolicy } from '../main/platform/page-server/script-policy'
import { serveFolder } from '../main/platform/page-server/serve-folder'
import { AppWindows } from '../main/platform/windows/app-windows'
import { RenderWorker } from '../main/render-worker'
import { newUserDataFolder } from './studio'

test('the hidden page captures a keyframed stage before its stored panorama, and then serves the next job', async () => {
  const server = new InterfaceServer(withScriptPolicy(serveFolder('dist/page')))
  await server.start()
  const windows = new AppWindows({ profileFolder: join(newUserDataFolder(), 'browser'), own: server, softwareWebGl: true })
  // The windows load their page from the server, so they are closed before it.
  onTestFinished(async () => {
    await windows.close()
    await server.close()
  })
  const filePath = makeMedia('green.png', '-f', 'lavfi', '-i', 'color=0x00c000:s=64x32,format=rgb24', '-frames:v', '1')
  // Whichever asset the stage asks for, the worker gets the green picture, so the hash in the
  // panorama's address needs no stored file.
  const worker = new RenderWorker({ windows, findAssetFile: () => ({ filePath, mimeType: 'image/png' }) })
  // Only their keyframes bring actor and camera together.
  const data = normalizeDirectorStageData({
    stage: { panorama: { name: 'Field', imageUrl: `tovan://blob/sha256:${'a'.repeat(64)}`, radius: 500 } },
    objects: [{ id: 'actor', name: 'Ro', palette: 'rose', transform: { position: [9, 0, 0] } }],
    cameras: [{ id: 'camera', name: 'Front' }],
    timeline: {
      keyframes: [
        { id: 'a', kind: 'object', targetId: 'actor', time: 0 },
        { id: 'c', kind: 'camera', targetId: 'camera', time: 0, position: [0, 1.2, 3.5], target: [0, 1.2, 0] },
      ],
    },
  })

  const capturing = worker.runDesktopRenderJob({ kind: 'capture_director_stage', data, cameraIds: ['camera'] })
  const [capture] = (await capturing).captures
  expect(JSON.parse(capture!.cameraState)).toMatchObject({ time: 0, position: [0, 1.2, 3.5] })
  const picture = sharp(Buffer.from(capture!.dataUrl.split(',')[1]!, 'base64'))
  // Each read works on a clone, so that one extract doesn't add to the pipeline of the next. The
  // result is the list of channel values of a single pixel.
  const colourAt = async (left: number, top: number) => [
    ...(await picture.clone().extract({ left, top, width: 1, height: 1 }).raw().toBuffer()),
  ]
  // The middle of the picture must show the rose actor. Without its keyframe it would stand at x =
  // 9, out of the camera's line.
  const [red = 0, green = 0] = await colourAt(960, 540)
  expect(red).toBeGreaterThan(green + 50)
  // Beside the actor the panorama shows: 0xc0 is 192, and a precision of -1 allows a difference of
  // less than 5. Red and blue must be exactly 0.
  expect(await colourAt(800, 450)).toEqual([0, expect.closeTo(192, -1), 0, 255])

  const cropping = worker.runDesktopRenderJob({ kind: 'prepare_image_edit', operation: 'crop', dataUrl: capture!.dataUrl })
  await expect(cropping).rejects.toThrow(new Error('Error: Provide selected rectangles (exactly one for crop).'))
})
