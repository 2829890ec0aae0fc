import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { useCallback, useEffect, useEffectEvent, useRef } from 'react'
import { countEditorialShots, type SceneSegment } from '../review/scene-segments'
import type { ShotNavigation } from './use-shot-navigation'

const HEADER_PX = 36
const SCENE_ROW_PX = 34
const USUAL_ROW_PX = 88
/** The unit that lies this far below the table's top edge is the one under review. */
const ANCHOR_PX = 52
const END_TOLERANCE_PX = 4
const NEAR_UNITS = 8

/**
 * Draws only the units in view, and keeps scrolling and navigation in step. `heldShotIds` stay drawn wherever they are: an
 * edit or a drag would end with its row.
 */
export function useVisibleUnits(
  segments: readonly SceneSegment[],
  heldShotIds: readonly (string | undefined)[],
  navigation: ShotNavigation,
) {
  const scrollRef = useRef<HTMLDivElement>(null)
  const indexOf = (shotId: string | undefined) => segments.findIndex(({ shot }) => shot.id === shotId)
  const held = heldShotIds.map(indexOf).filter((index) => index >= 0)
  // oxlint-disable-next-line react/incompatible-library -- nothing here is memoised
  const virtualizer = useVirtualizer({
    count: segments.length,
    getScrollElement: () => scrollRef.current,
    getItemKey: useCallback((index: number) => segments[index]?.shot.id ?? index, [segments]),
    estimateSize: (index) => SCENE_ROW_PX + USUAL_ROW_PX * (segments[index] ? countEditorialShots(segments[index].shot) : 1),
    rangeExtractor: (range) => [...new Set([...defaultRangeExtractor(range), ...held])].toSorted((first, second) => first - second),
    paddingStart: HEADER_PX,
    overscan: 2,
    useFlushSync: false,
  })

  const reveal = useEffectEvent((shotId: string) => {
    const index = indexOf(shotId)
    // A smooth way to a far unit would draw all that lie between.
    const isNear = Math.abs(index - (virtualizer.range?.startIndex ?? 0)) <= NEAR_UNITS
    virtualizer.scrollToIndex(index, { align: 'center', behavior: isNear ? 'smooth' : 'auto' })
  })
  // How high the rows around a far unit are is known only once they are drawn.
  const totalSize = virtualizer.getTotalSize()
  useEffect(() => {
    if (navigation.destination) reveal(navigation.destination.shotId)
  }, [navigation.destination, totalSize])

  // The browser reports scrolling once a frame.
  function followScroll({ scrollTop, scrollHeight, clientHeight }: HTMLElement) {
    const isAtEnd = scrollTop > 0 && scrollHeight - scrollTop - clientHeight <= END_TOLERANCE_PX
    const index = isAtEnd ? segments.length - 1 : (virtualizer.getVirtualItemForOffset(scrollTop + ANCHOR_PX)?.index ?? 0)
    navigation.followScroll(segments[index]?.shot.id)
  }

  // The table begins at its top whenever it is shown.
  const followStart = useEffectEvent(() => navigation.followScroll(segments[0]?.shot.id))
  useEffect(() => followStart(), [])

  let drawnTo = HEADER_PX
  const units = virtualizer.getVirtualItems().flatMap(({ index, start, end }) => {
    const segment = segments[index]
    const gapBefore = start - drawnTo
    drawnTo = end
    return segment ? [{ segment, index, gapBefore }] : []
  })
  return { scrollRef, units, gapAfter: totalSize - drawnTo, measure: virtualizer.measureElement, followScroll }
}
