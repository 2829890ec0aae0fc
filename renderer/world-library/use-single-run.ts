import { useRef, useState } from 'react'

/** Work of which there is one at a time: what is asked for meanwhile is dropped, even before the page shows that it is busy. */
export function useSingleRun() {
  const [running, setRunning] = useState(false)
  const locked = useRef(false)
  async function run(work: () => Promise<unknown>): Promise<void> {
    if (locked.current) return
    locked.current = true
    setRunning(true)
    try {
      await work()
    } finally {
      locked.current = false
      setRunning(false)
    }
  }
  return { running, run }
}
