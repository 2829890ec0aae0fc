import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import sharp from 'sharp'
import { build } from 'vite'
import { expect, onTestFinished, test } from 'vitest'

test('the bundled program starts its preview worker, which runs nothing else of it and lets it end', async () => {
  // Inside the checkout, where the program finds its native packages.
  const folder = resolve('dist/preview-worker-test')
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(folder, { recursive: true })
  const [program, image] = [join(folder, 'program.ts'), join(folder, 'image.png')]
  await sharp({ create: { width: 800, height: 400, channels: 3, background: 'red' } }).toFile(image)
  writeFileSync(
    program,
    `import { LocalStore } from '../../main/store'
    import { ImagePreviewCache } from '../../main/store/blobs/image-preview-cache'
    console.log('started with', LocalStore.name)
    const previews = new ImagePreviewCache(${JSON.stringify(folder)})
    const window = setInterval(() => {}, 1000)
    console.log(await previews.get('sha256:${'0'.repeat(64)}', ${JSON.stringify(image)}, 'thumbnail'))
    clearInterval(window)`,
  )
  await build({
    configFile: false,
    logLevel: 'error',
    ssr: { noExternal: true, external: ['better-sqlite3', 'sharp'] },
    build: { ssr: program, outDir: join(folder, 'bundle') },
  })
  const preview = join(folder, `${'0'.repeat(64)}-thumbnail.webp`)
  expect(execFileSync(process.execPath, [join(folder, 'bundle/program.js')], { encoding: 'utf8' })).toBe(
    `started with LocalStore\n${preview}\n`,
  )
  // By its path, it would be kept open, and Windows would not remove it.
  expect(await sharp(readFileSync(preview)).metadata()).toMatchObject({ width: 384, height: 192 })
})
