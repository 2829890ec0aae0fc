/*
 * Polls the banners of one placement and leaves out those whose cover failed to load. Three things
 * cause a fetch besides the query's own start: the minute's interval, a timer set from the answer
 * itself, and the end of a failed cover's wait. Failures are remembered by `revisionKey`, so the
 * filter and the retry timers must use the same key.
 */
import { useQuery } from '@tanstack/react-query'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { ApiError } from './api-error'
import { FAILED_COVER_RETRY_MS, nextRefreshDelay, revisionKey } from './banner-rules'
import { backendApi, type BannerPlacement, type ClientBanner } from './cloud-api'

const REFETCH_INTERVAL_MS = 60_000

function useActiveClientBannersQuery(placement: BannerPlacement) {
  return useQuery({
    queryKey: ['cloud', 'client-banners', placement],
    queryFn: () => backendApi.activeClientBanners(placement),
    staleTime: REFETCH_INTERVAL_MS,
    // `false` stops the polling: without a configured cloud, asking again would only repeat the
    // error.
    refetchInterval: ({ state }) => !hasNoCloud(state.error) && REFETCH_INTERVAL_MS,
    refetchOnWindowFocus: ({ state }) => !hasNoCloud(state.error),
    retry: (failures, error) => failures < 1 && !hasNoCloud(error),
  })
}

/** The banners that can be shown: those whose cover didn't load stay away for a minute. */
export function useShownBanners(placement: BannerPlacement): { banners: ClientBanner[]; hideFailedCover: (banner: ClientBanner) => void } {
  const { data, refetch } = useActiveClientBannersQuery(placement)
  const [failed, setFailed] = useState<ReadonlySet<string>>(new Set())
  const retries = useRef(new Map<string, ReturnType<typeof setTimeout>>())

  useEffect(() => {
    const delay = data && nextRefreshDelay(data)
    // A check for truthiness would drop a delay of 0, which still has to refetch.
    if (typeof delay !== 'number') return
    const timer = setTimeout(() => void refetch(), delay)
    return () => clearTimeout(timer)
  }, [data, refetch])

  useEffect(() => {
    const timers = retries.current
    return () => {
      for (const timer of timers.values()) clearTimeout(timer)
      timers.clear()
    }
  }, [])

  const hideFailedCover = useCallback(
    (banner: ClientBanner) => {
      const key = revisionKey(banner)
      setFailed((keys) => new Set(keys).add(key))
      // A cover that fails again while it waits keeps its first timer, so the wait is neither
      // doubled nor prolonged.
      if (retries.current.has(key)) return
      const retry = () => {
        retries.current.delete(key)
        setFailed((keys) => new Set([...keys].filter((other) => other !== key)))
        // Cover addresses expire, so showing the banner again goes together with asking for a
        // fresh one.
        void refetch()
      }
      retries.current.set(key, setTimeout(retry, FAILED_COVER_RETRY_MS))
    },
    [refetch],
  )

  const banners = useMemo(() => data?.banners.filter((banner) => !failed.has(revisionKey(banner))) ?? [], [data, failed])
  return { banners, hideFailedCover }
}

const hasNoCloud = (error: unknown) => error instanceof ApiError && error.code === 'CLOUD_NOT_CONFIGURED'
