import { useEffect, useLayoutEffect, useState } from 'react'
import { createStore } from 'zustand'
import { clamp } from '#schema/record-reading'

const UI_UPDATE_INTERVAL_MS = 1000 / 30
/** A window that was busy must not find the film over when it goes on. */
const MAX_CLOCK_STEP_SEC = 0.25

export type CompositionClock = ReturnType<typeof createCompositionClock>

/** Only those who show its time subscribe to its `store`, so that playing draws nothing else anew. */
export function useCompositionClock(durationSec: number): CompositionClock {
  const [clock] = useState(createCompositionClock)
  useLayoutEffect(() => clock.setDuration(durationSec), [clock, durationSec])
  useEffect(() => {
    // Without frames the clock stands still, while the clips' elements would play on, past the ends that they are trimmed to.
    const pauseWhenHidden = () => document.hidden && clock.pause()
    document.addEventListener('visibilitychange', pauseWhenHidden)
    return () => {
      document.removeEventListener('visibilitychange', pauseWhenHidden)
      clock.pause()
    }
  }, [clock])
  return clock
}

export function createCompositionClock() {
  const store = createStore(() => ({ currentTimeSec: 0, isPlaying: false }))
  let [time, duration, frame] = [0, 0, 0]

  function advance(timestamp: number, previous = timestamp, published = Number.NEGATIVE_INFINITY) {
    time = Math.min(time + Math.min((timestamp - previous) / 1000, MAX_CLOCK_STEP_SEC), duration)
    if (time >= duration) return pause()
    // Two display frames are a hair more or less than the interval.
    const isDue = timestamp - published >= UI_UPDATE_INTERVAL_MS - 1
    frame = requestAnimationFrame((next) => advance(next, timestamp, isDue ? timestamp : published))
    if (isDue) store.setState({ currentTimeSec: time })
  }

  function seek(timeSec: number) {
    time = clamp(timeSec, 0, duration)
    store.setState({ currentTimeSec: time })
  }

  function play() {
    if (duration <= 0 || store.getState().isPlaying) return
    if (time >= duration) seek(0)
    frame = requestAnimationFrame((timestamp) => advance(timestamp))
    store.setState({ isPlaying: true })
  }

  function pause() {
    cancelAnimationFrame(frame)
    store.setState({ currentTimeSec: time, isPlaying: false })
  }

  function setDuration(seconds: number) {
    duration = Math.max(0, seconds)
    seek(time)
    if (duration === 0) pause()
  }

  return { store, play, pause, seek, setDuration, togglePlay: () => (store.getState().isPlaying ? pause() : play()) }
}
