import '../page.css'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { MediaThumbnail } from '../../renderer/foundation/media'

const CARD = { width: 240, height: 208, gap: 16 }
const ROW = CARD.height + CARD.gap
const SPARE_ROWS = 2

const root = createRoot(document.getElementById('root')!)
const objectUrls = recordObjectUrls()

/** Scrolls down through cards with these pictures, or with none, and answers how long each frame took, in milliseconds. */
async function scrollLibrary(sources: string[], withPictures: boolean, pixelsPerSecond: number, seconds: number): Promise<number[]> {
  flushSync(() => root.render(<Library key={performance.now()} sources={sources} withPictures={withPictures} />))
  if (withPictures) await settled()
  const list = document.getElementById('list')!
  const frames: number[] = []
  const start = await nextFrame()
  for (let last = start; last - start < seconds * 1000; ) {
    list.scrollTop = ((last - start) / 1000) * pixelsPerSecond
    const now = await nextFrame()
    frames.push(now - last)
    last = now
  }
  return frames
}

/** Waits until every picture on the screen is there, and answers how long that took. */
async function settled(): Promise<number> {
  const start = performance.now()
  const isOnScreen = ({ top, bottom }: DOMRect) => bottom > 0 && top < innerHeight
  const visible = () => [...document.querySelectorAll('[role=img]')].filter((card) => isOnScreen(card.getBoundingClientRect()))
  do await nextFrame()
  while (!visible().every((card) => card.querySelector('img')?.complete))
  return performance.now() - start
}

/** Each object URL holds a picture in memory. */
Object.assign(window, { scrollLibrary, settled, countPictures: () => objectUrls.size })

function Library({ sources, withPictures }: { sources: string[]; withPictures: boolean }) {
  const [scrollTop, setScrollTop] = useState(0)
  const columns = Math.floor((innerWidth + CARD.gap) / (CARD.width + CARD.gap))
  const first = Math.max(0, Math.floor(scrollTop / ROW) - SPARE_ROWS)
  const last = Math.ceil((scrollTop + innerHeight) / ROW) + SPARE_ROWS
  return (
    <div id="list" className="h-full overflow-auto" onScroll={(event) => setScrollTop(event.currentTarget.scrollTop)}>
      <div className="relative" style={{ height: Math.ceil(sources.length / columns) * ROW }}>
        {sources.slice(first * columns, last * columns).map((source, index) => {
          const [row, column] = [first + Math.floor(index / columns), index % columns]
          const place = { top: row * ROW, left: column * (CARD.width + CARD.gap), width: CARD.width, height: CARD.height }
          return (
            <article key={source} className="absolute rounded-lg bg-card" style={place}>
              {withPictures ? (
                <MediaThumbnail kind="image" alt="Photo" src={source} className="h-[135px] rounded-lg" />
              ) : (
                <div role="img" aria-label="Photo" className="h-[135px] rounded-lg bg-muted" />
              )}
              <p className="p-3">{source.slice(-8)}</p>
            </article>
          )
        })}
      </div>
    </div>
  )
}

const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))

function recordObjectUrls(): Set<string> {
  const urls = new Set<string>()
  const create = URL.createObjectURL.bind(URL)
  const revoke = URL.revokeObjectURL.bind(URL)
  URL.createObjectURL = (object) => {
    const url = create(object)
    urls.add(url)
    return url
  }
  URL.revokeObjectURL = (url) => {
    urls.delete(url)
    revoke(url)
  }
  return urls
}
