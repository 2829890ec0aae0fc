/*
 * Shows one banner at a time and moves on by timer, arrow, dot or swipe. The carousel remembers
 * the active banner by id and works out its position from the current list on each render, so a
 * list that changes doesn't shift the choice. BannerPicture decides whether a touch was a swipe or
 * a press: a swipe goes up as a step, a press opens the target. A cover that fails to load is
 * reported to useShownBanners, which supplies the list.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { ROTATION_INTERVAL_MS, SWIPE_DISTANCE_PX } from './banner-rules'
import './client-banner-carousel.css'
import type { BannerPlacement, ClientBanner } from './cloud-api'
import { useShownBanners } from './use-active-client-banners'
import { useRotationAllowed } from './use-rotation-allowed'

/** What the maker announces, at the top of the library. Nothing at all while there is nothing to show. */
export function ClientBannerCarousel({ placement }: { placement: BannerPlacement }) {
  const { t } = useI18n()
  const { banners, hideFailedCover } = useShownBanners(placement)
  const [activeId, setActiveId] = useState<string | null>(null)
  const [paused, setPaused] = useState(false)
  const rotates = useRotationAllowed() && !paused && banners.length > 1

  // An id that isn't in the list gives -1, which is raised to 0, so the first banner is shown at
  // the start and when the active one has gone.
  const activeIndex = Math.max(
    0,
    banners.findIndex(({ id }) => id === activeId),
  )
  const active = banners[activeIndex]
  // A banner that comes back later doesn't push itself to the front.
  if ((active?.id ?? null) !== activeId) setActiveId(active?.id ?? null)

  function selectOffset(offset: number) {
    // Adding the length keeps the remainder from being negative: with three banners, one back from
    // index 0 is (0 - 1 + 3) % 3 = 2, the last one.
    const next = banners[(activeIndex + offset + banners.length) % banners.length]
    if (next) setActiveId(next.id)
  }

  const nextId = banners[(activeIndex + 1) % banners.length]?.id
  // The timer runs for a single step and is set again whenever the next banner changes, so a
  // banner chosen by hand also gets its full time. Pausing clears the timer, and the wait then
  // starts over.
  useEffect(() => {
    if (!rotates || !nextId) return
    const timer = setTimeout(() => setActiveId(nextId), ROTATION_INTERVAL_MS)
    return () => clearTimeout(timer)
  }, [rotates, nextId, banners])

  // Stands after the hooks, which React needs to be called in the same order on every render.
  if (!active) return null
  const hasMany = banners.length > 1
  // Focus that moves between two buttons of the section doesn't end the pause, as relatedTarget is
  // still inside. The picture's key contains the cover's address, so a renewed address mounts a
  // new image and not the one that failed.
  return (
    <section
      aria-label={t('clientBanners.regionLabel')}
      className="banner-carousel"
      onPointerEnter={() => setPaused(true)}
      onPointerLeave={() => setPaused(false)}
      onFocus={() => setPaused(true)}
      onBlur={({ currentTarget, relatedTarget }) => currentTarget.contains(relatedTarget) || setPaused(false)}
    >
      <div className="banner-frame">
        <BannerPicture
          key={`${active.id}:${active.cover_url}`}
          banner={active}
          onError={() => hideFailedCover(active)}
          onSwipe={hasMany ? selectOffset : undefined}
        />
        {hasMany && (
          <>
            <StepButton side="start" label={t('clientBanners.previous')} onClick={() => selectOffset(-1)} />
            <StepButton side="end" label={t('clientBanners.next')} onClick={() => selectOffset(1)} />
          </>
        )}
      </div>
      {hasMany && (
        <div className="flex justify-center">
          {banners.map(({ id }, index) => (
            <Button
              key={id}
              type="button"
              variant="none"
              className="banner-dot"
              aria-label={`${t('clientBanners.goTo')} ${index + 1}`}
              aria-current={id === active.id || undefined}
              onClick={() => setActiveId(id)}
            />
          ))}
        </div>
      )}
    </section>
  )
}

interface BannerPictureProps {
  banner: ClientBanner
  onError: () => void
  /** Takes 1 for a swipe to the next banner, -1 for one back. */
  onSwipe: ((step: 1 | -1) => void) | undefined
}

function BannerPicture({ banner, onError, onSwipe }: BannerPictureProps) {
  const { t } = useI18n()
  // Where the finger went down, or null while no press is being followed.
  const pressedAt = useRef<number | null>(null)
  const endsSwipe = useRef(false)
  const { target_url: address } = banner

  function press({ pointerType, clientX, pointerId, currentTarget }: PointerEvent<HTMLDivElement>) {
    // Without a second banner there is nothing to swipe to. A mouse is left out too, so dragging
    // with it never changes the banner.
    if (!onSwipe || pointerType === 'mouse') return
    pressedAt.current = clientX
    // With the capture the release arrives here even if the finger has left the picture by then.
    currentTarget.setPointerCapture(pointerId)
  }

  function release({ clientX }: PointerEvent) {
    // A release without a recorded press counts as no movement, which is the case for every mouse
    // click.
    const travel = pressedAt.current === null ? 0 : clientX - pressedAt.current
    pressedAt.current = null
    if (Math.abs(travel) < SWIPE_DISTANCE_PX) return
    // The click that follows belongs to the swipe.
    endsSwipe.current = true
    // The mark lasts until the next timer, which is after the click that belongs to this release.
    // It is cleared even if no click comes; otherwise the next real press would be swallowed.
    setTimeout(() => (endsSwipe.current = false))
    // A finger moving left, as from 200 to 152, gives -48 and so the next banner.
    onSwipe?.(travel < 0 ? 1 : -1)
  }

  async function open() {
    if (!address || endsSwipe.current) return
    try {
      // Thrown inside the try, so that a missing bridge ends in the same message to the user as a
      // failed opening.
      if (!window.tovan) throw new Error('Only the desktop program has an in-app browser.')
      await window.tovan.system.openInAppBrowser(address)
    } catch (error) {
      appToast.errorFrom(error, t('clientBanners.openFailed'))
    }
  }

  // Native dragging of the image is switched off, since it would cancel the pointer in the middle
  // of a swipe.
  const cover = (
    <img src={banner.cover_url} alt={t('clientBanners.coverAlt')} draggable={false} className="banner-cover" onError={onError} />
  )
  // Vertical panning stays with the browser. When it takes over the touch for scrolling it cancels
  // the pointer, and the recorded press is dropped without a step.
  return (
    <div className="size-full touch-pan-y" onPointerDown={press} onPointerUp={release} onPointerCancel={() => (pressedAt.current = null)}>
      {address ? (
        <Button type="button" variant="none" className="banner-link" onClick={() => void open()}>
          {cover}
          <span className="sr-only">{t('clientBanners.openLink')}</span>
        </Button>
      ) : (
        cover
      )}
    </div>
  )
}

function StepButton({ side, label, onClick }: { side: 'start' | 'end'; label: string; onClick: () => void }) {
  return (
    <Button type="button" variant="overlay" size="icon" round aria-label={label} data-side={side} className="banner-step" onClick={onClick}>
      {side === 'start' ? <ChevronLeft /> : <ChevronRight />}
    </Button>
  )
}
