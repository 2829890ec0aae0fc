import type { AppWindows } from '../../main/platform/windows/app-windows'

/** Pictures follow each other as fast as they can be made, so that the time between them is what each one takes. */
export const UNLIMITED = ['--disable-frame-rate-limit', '--disable-gpu-vsync']

export interface FrameTimes {
  median: number
  slow: number
}

/** The times between pictures that reached the screen. What the page itself can count are the steps that it worked through. */
export async function measureFrames(window: Awaited<ReturnType<AppWindows['open']>>, expression: string): Promise<FrameTimes> {
  const draws: number[] = []
  const stopListening = window.page.on('Tracing.dataCollected', ({ value }: { value: { name: string; ph: string; ts: number }[] }) => {
    for (const { name, ph, ts } of value) if (name === 'Display::DrawAndSwap' && ph === 'X') draws.push(ts / 1000)
  })
  const isComplete = new Promise<void>((resolve) => window.page.on('Tracing.tracingComplete', () => resolve()))
  await window.page.send('Tracing.start', { transferMode: 'ReportEvents', traceConfig: { includedCategories: ['viz'] } })
  await window.evaluate(expression)
  await window.page.send('Tracing.end')
  await isComplete
  stopListening()
  draws.sort((first, second) => first - second)
  const times = draws.slice(1).map((time, index) => time - (draws[index] ?? 0))
  times.sort((first, second) => first - second)
  const at = (share: number) => times[Math.floor(times.length * share)] ?? Number.NaN
  return { median: at(0.5), slow: at(0.95) }
}

export function describe({ median, slow }: FrameTimes): string {
  return `${median.toFixed(1)} ms a frame, 95 % under ${slow.toFixed(1)} ms`
}
