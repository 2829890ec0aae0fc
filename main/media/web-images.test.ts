/*
 * Checks WebImages against real HTTP servers on the loopback address. The first test lets that
 * address through and compares what comes back for pictures, a redirect and unusable answers. The
 * second keeps local addresses refused and counts requests at the server, since a rejection alone
 * would not show that nothing was sent.
 */
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { hostname } from 'node:os'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { WebImages } from './web-images'

const session = { fetch, resolveProxy: async () => 'DIRECT' }

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer)
  await new Promise<void>((resolve) => server.listen(0, resolve))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

const picture = (format: 'png' | 'gif') =>
  sharp({ create: { width: 3, height: 2, channels: 3, background: 'teal' } })
    .toFormat(format)
    .toBuffer()

test('a picture is what its bytes are, also behind redirects', async () => {
  const [png, gif] = [await picture('png'), await picture('gif')]
  const answers: Record<string, string | Buffer> = {
    '/png': png,
    '/gif': gif,
    '/page': '<html></html>',
    '/svg': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
  }
  // Pictures are served as JPEG too, so a PNG result can only come from their bytes. The path
  // /large sends headers alone: 99,000,000 is above the limit of 52,428,800 bytes, so it is
  // refused before a body is read.
  const web = await serve(({ url = '' }, response) => {
    if (url === '/moved') response.writeHead(302, { Location: '/png' }).end()
    else if (url === '/large') response.writeHead(200, { 'Content-Length': 99_000_000 }).flushHeaders()
    else response.writeHead(url in answers ? 200 : 404, { 'Content-Type': 'image/jpeg' }).end(answers[url])
  })
  // The second argument lets the loopback server through; the next test leaves it out and is
  // refused.
  const images = new WebImages(session, () => false)
  expect(await images.fetch(`${web}/moved`)).toEqual({ mimeType: 'image/png', bytes: png })
  expect((await images.fetch(`${web}/gif`)).mimeType).toBe('image/png')
  for (const path of ['page', 'svg', 'large', 'missing']) await expect(images.fetch(`${web}/${path}`), path).rejects.toThrow()
})

test('nothing on this computer or in its network is asked', async () => {
  let requests = 0
  const local = await serve((_, response) => void response.end(`${(requests += 1)}`))
  const { port } = new URL(local)
  const images = new WebImages(session)
  const hosts = ['127.0.0.1', '2130706433', 'localhost', '[::1]', '[::ffff:127.0.0.1]', 'printer.local']
  for (const host of hosts) await expect(images.fetch(`http://${host}:${port}/`), host).rejects.toThrow('local network')
  // Its address is known only once it has been looked up.
  await expect(images.fetch(`http://${hostname()}:${port}/`)).rejects.toThrow()
  await expect(images.fetch('file:///etc/passwd')).rejects.toThrow('web address')
  // The address asked for is public and the stubbed fetch redirects it to the local server, so the
  // refusal has to come from checking the redirect's target.
  const redirecting = new WebImages({
    ...session,
    resolveProxy: async () => 'PROXY web:1',
    fetch: async () => Response.redirect(local, 302),
  })
  await expect(redirecting.fetch('https://example.com/a.png')).rejects.toThrow('local network')
  expect(requests).toBe(0)
})
