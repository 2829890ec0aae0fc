import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findFfmpeg } from '../programs'
import { AppWindows } from '../windows/app-windows'
import { InterfaceServer } from './interface-server'
import { INTERFACE_ORIGIN } from './own-addresses'
import { serveFolder } from './serve-folder'

const folder = mkdtempSync(join(tmpdir(), 'serve-folder-'))
const server = new InterfaceServer(serveFolder(join(folder, 'page')))
const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own: server, hidden: true })

beforeAll(async () => {
  mkdirSync(join(folder, 'page'))
  writeFileSync(join(folder, 'page/index.html'), '<!doctype html><title>Page</title>')
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  await server.start()
})
afterAll(async () => {
  await windows.close()
  await server.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

test('a page jumps to the end of a long video without loading what lies between', async () => {
  const video = join(folder, 'clip.mp4')
  const half = (colour: string) => ['-f', 'lavfi', '-i', `color=${colour}:s=320x180:r=25:d=20,noise=alls=60:allf=t`]
  const coding = ['-preset', 'ultrafast', '-crf', '18', '-pix_fmt', 'yuv420p', '-movflags', '+faststart']
  execFileSync(findFfmpeg(), ['-y', '-v', 'error', ...half('red'), ...half('blue'), '-filter_complex', '[0][1]concat', ...coding, video])
  let sent = 0
  const files = serveFolder(folder)
  server.serveAssets(async (request) => {
    const answer = await files(request)
    if (answer.body && 'on' in answer.body) answer.body.on('data', (data: Buffer) => (sent += data.length))
    return answer
  })

  const window = await windows.open({ width: 800, height: 600, title: 'Test', backgroundColor: '#0f1014' })
  await window.loadUrl(`${INTERFACE_ORIGIN}/`)
  const colour = await window.evaluate<[number, number, number]>(`(async () => {
    const video = Object.assign(document.createElement('video'), { muted: true, preload: 'metadata', src: '/tovan-asset/media/clip.mp4' })
    const reached = (event) => new Promise((resolve, reject) => {
      video.addEventListener(event, resolve, { once: true })
      video.onerror = () => reject(new Error(video.error.message))
    })
    await reached('loadedmetadata')
    video.currentTime = 38
    await reached('seeked')
    const context = new OffscreenCanvas(1, 1).getContext('2d')
    context.drawImage(video, 0, 0, 1, 1)
    return [...context.getImageData(0, 0, 1, 1).data].slice(0, 3)
  })()`)
  expect(colour[2]).toBeGreaterThan(colour[0] + 100)
  // On a busy machine the browser has loaded some twenty megabytes ahead before it jumps.
  expect(sent).toBeLessThan(statSync(video).size * 0.75)
})

test('the code of the interface is read once, not again at later starts', async () => {
  const profileFolder = mkdtempSync(join(folder, 'kept-profile-'))
  mkdirSync(join(folder, 'page/assets'), { recursive: true })
  writeFileSync(join(folder, 'page/assets/code-1a2b.js'), 'document.title = "Ready"')
  writeFileSync(join(folder, 'page/code.html'), '<script src="/assets/code-1a2b.js"></script>')
  const asked: string[] = []
  for (let start = 0; start < 2; start++) {
    const pages = serveFolder(join(folder, 'page'))
    const own = new InterfaceServer((request) => {
      asked.push(new URL(request.url).pathname)
      return pages(request)
    })
    await own.start()
    const program = new AppWindows({ profileFolder, own, hidden: true })
    const window = await program.open({ width: 800, height: 600, title: 'Test', backgroundColor: '#0f1014' })
    await window.loadUrl(`${INTERFACE_ORIGIN}/code.html`)
    expect(await window.evaluate('document.title')).toBe('Ready')
    await program.close()
    await own.close()
  }
  expect(asked.filter((path) => path.startsWith('/assets/'))).toHaveLength(1)
})

test('serves no file beside its folder', async () => {
  const pages = serveFolder(join(folder, 'page'))
  for (const path of ['/..%2fsecret.txt', '/%2e%2e/secret.txt', '/..%5csecret.txt'])
    expect(await pages({ url: INTERFACE_ORIGIN + path, method: 'GET', headers: {}, body: undefined as never })).toMatchObject({
      status: 404,
    })
})
