/*
 * Opens a worker on a page of the interface, measures how fast it draws although nobody sees it,
 * and then tries three addresses to show that it reaches the interface's code but neither assets
 * nor the server's direct address.
 */
import { randomUUID } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { InterfaceServer } from '../page-server/interface-server'
import { AppWindows } from './app-windows'

test('a worker draws at full speed out of sight, with the code of the interface and nothing else', async () => {
  const page = { status: 200, headers: { 'Content-Type': 'text/html' }, body: Buffer.from('<!doctype html><title>Drawing</title>') }
  const server = new InterfaceServer(async () => page)
  await server.start()
  const windows = new AppWindows({ profileFolder: join(tmpdir(), `worker-${randomUUID()}`), own: server })
  onTestFinished(async () => {
    await windows.close()
    await server.close()
  })
  // Assets do get an answer of 200, so the failed read below can't come from a missing one.
  server.serveAssets(async () => ({ status: 200, headers: {}, body: Buffer.from('private') }))
  const worker = await windows.openWorker({ width: 1920, height: 1080, title: 'Worker', backgroundColor: '#000000' })
  await worker.loadUrl('http://tovan.localhost/')

  // A page that the browser takes for hidden gets one frame a second, or none.
  const frames = await worker.evaluate<number>(`new Promise((resolve) => {
    const times = []
    const draw = (time) => (times.push(time) === 60 ? resolve(60_000 / (time - times[0])) : requestAnimationFrame(draw))
    requestAnimationFrame(draw)
  })`)
  // Sixty timestamps span 59 intervals: at 60 Hz that is about 983 ms, which gives 61. One frame a
  // second would give about 1, far below the limit.
  expect(frames).toBeGreaterThan(10)

  // A refused request rejects `fetch`, which counts as false here instead of failing the test.
  const read = (url: string) => worker.evaluate(`fetch('${url}').then((response) => response.ok, () => false)`)
  expect(await read('http://tovan.localhost/')).toBe(true)
  expect(await read('http://tovan.localhost/tovan-asset/blob/x')).toBe(false)
  expect(await read(`http://127.0.0.1:${server.port}/`)).toBe(false)
  // Workers aren't listed among the program's windows.
  expect(windows.all()).toEqual([])
})
