import '../../renderer/all-texts'
import '../page.css'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { MediaThumbnail } from '../../renderer/foundation/media'
import { TooltipProvider } from '../../renderer/foundation/overlays'
import { I18nProvider } from '../../renderer/foundation/texts/i18n'
import { noteStoredChange } from '../../renderer/library/query-cache'
import { QueryCacheProvider } from '../../renderer/library/query-cache-provider'
import { WorldWorkspace } from '../../renderer/world-library'

const SCROLL_SECONDS = 5
const PIXELS_PER_SECOND = 1200
/** More often than any provider reports. */
const PROGRESS_MS = 500
/**
 * With 500 pictures the plain grid keeps 15 for "12", one for "123", all for "h" and none for "x".
 * Neighbours differ, also where the list starts over, so each entry changes the field.
 */
const SEARCHES = ['1', '12', '123', '12', '1', '', '4', '40', '4', '', 'h', 'ha', 'x', '']

const root = createRoot(document.getElementById('root')!)
const nameOf = (index: number) => `Harbour ${index}`
const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))

/** How long each frame took while scrolling, or each keystroke until its result was drawn, in milliseconds. */
async function measure(sources: string[], view: 'world' | 'plain', activity: 'scroll' | 'search'): Promise<number[]> {
  provideWorld(sources)
  // The new key forces a fresh mount with an empty search. `flushSync` puts it in the document
  // before the next line, so pictures of the previous view aren't counted as loaded.
  flushSync(() =>
    root.render(view === 'world' ? <WorldPage key={performance.now()} /> : <PlainGrid key={performance.now()} sources={sources} />),
  )
  const loaded = () => [...document.images].filter(({ complete }) => complete).length
  // Needs at least ten images in the view, or the wait never ends.
  while (loaded() < 10) await nextFrame()
  // Runs for both views, so the plain grid is timed under the same timer.
  const progress = setInterval(() => noteStoredChange({ scope: 'worlds', worldId: 'world' }), PROGRESS_MS)
  const times = await (activity === 'scroll' ? scroll() : search())
  clearInterval(progress)
  return times
}
Object.assign(window, { measure })

async function scroll(): Promise<number[]> {
  const list = document.querySelector('[role=region]')!
  const frames: number[] = []
  const start = await nextFrame()
  for (let last = start; last - start < SCROLL_SECONDS * 1000; ) {
    // The position follows elapsed time, not the number of frames: 250 ms in, it is 300 pixels. A
    // slow frame is followed by a longer jump, and the whole run covers about 6,000 pixels.
    list.scrollTop = ((last - start) / 1000) * PIXELS_PER_SECOND
    const now = await nextFrame()
    frames.push(now - last)
    last = now
  }
  return frames
}

async function search(): Promise<number[]> {
  const field = document.querySelector('input[type=search]')!
  const times: number[] = []
  for (const text of [...SEARCHES, ...SEARCHES]) {
    // Lets the previous result settle; the frame after it gives every keystroke the same starting
    // point.
    await new Promise((resolve) => setTimeout(resolve, 120))
    await nextFrame()
    const start = performance.now()
    // Past React's own note of the value, as a keystroke goes.
    Reflect.set(HTMLInputElement.prototype, 'value', text, field)
    // It must bubble, because React listens at the root and not on the field.
    field.dispatchEvent(new Event('input', { bubbles: true }))
    // The first callback runs before its frame is painted, the second after that. At 60 Hz a time
    // is therefore hardly below 33 ms, even for instant work.
    await nextFrame()
    await nextFrame()
    times.push(performance.now() - start)
  }
  return times
}

/** Every answer is parsed anew, as those of the main process are. */
function provideWorld(sources: string[]) {
  const record = { worldId: 'world', revision: 1, status: 'draft', createdAt: '2026-01-01T00:00:00Z', updatedAt: '2026-01-01T00:00:00Z' }
  const description = 'A stone quay at low tide, with nets hung out to dry and gulls on the bollards.'
  const bundle = JSON.stringify({
    world: { ...record, id: 'world', workspaceId: 'local', name: 'Harbour', lore: {}, style: {} },
    scenes: sources.map((_, index) => ({ ...record, id: `scene-${index}`, name: nameOf(index), description, metadata: {} })),
    sceneAssets: sources.map((source, index) => {
      // Sources are decoded first because the colon may be percent-encoded. Without a match the
      // hash is undefined, and `JSON.stringify` drops the field.
      const blobHash = decodeURIComponent(source).match(/sha256:\w+/)?.[0]
      return { ...record, id: `image-${index}`, parentId: `scene-${index}`, role: 'scene_reference', blobHash, generationSource: {} }
    }),
    ...{ characters: [], characterAssets: [], props: [], propAssets: [], sharedAssets: [], assetImageVersions: [] },
  })
  const running = { status: 'generating', prompt: description, generationRunId: 'run', queuedAt: new Date().toISOString() }
  const localStore = {
    getWorld: async () => JSON.parse(bundle),
    // `generationPollAttempt` takes the current time, so every answer differs from the last and
    // can't pass for unchanged data.
    listWorldAssetGenerationStates: async () => [
      { worldId: 'world', entityType: 'scene', entityId: 'scene-1', state: { ...running, generationPollAttempt: performance.now() } },
    ],
    listWorlds: async () => [],
    listDraftAssets: async () => [],
    onDidChange: () => () => {},
  }
  Object.assign(window, { tovan: { localStore } })
}

function WorldPage() {
  return (
    <I18nProvider>
      <QueryCacheProvider>
        <TooltipProvider>
          <WorldWorkspace worldId="world" onClose={() => {}} onCreateProject={() => {}} />
        </TooltipProvider>
      </QueryCacheProvider>
    </I18nProvider>
  )
}

/**
 * `scroll` and `search` find their targets by `role=region` and `type=search`, so both must stay.
 * Names are lowercased but the typed text isn't, so searches have to be in lower case.
 */
function PlainGrid({ sources }: { sources: string[] }) {
  const [wanted, setWanted] = useState('')
  return (
    <div className="flex h-full flex-col ps-24 pe-8">
      <input type="search" value={wanted} onChange={(event) => setWanted(event.target.value)} />
      <div role="region" className="grid grid-cols-[repeat(auto-fill,15rem)] content-start gap-4 overflow-auto">
        {sources.map(
          (source, index) =>
            nameOf(index).toLowerCase().includes(wanted) && (
              <article key={source} className="h-52">
                <MediaThumbnail kind="image" alt={nameOf(index)} src={source} className="aspect-video rounded-lg" />
                {nameOf(index)}
              </article>
            ),
        )}
      </div>
    </div>
  )
}
