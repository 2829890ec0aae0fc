const PERIOD_MS = 10_000

/**
 * The threads on which sharp makes pictures end after 15 seconds without one. A picture that comes at that very moment is left to a thread
 * that ends, and waits until there is another, for ever if there is none. So while any is being made, a tiny one follows now and then.
 */
export function bringOnWaitingPictures(): void {
  // Where sharp can't be loaded, whoever needs a picture says so.
  setInterval(() => void bringOn().catch(() => {}), PERIOD_MS).unref()
}

async function bringOn(): Promise<void> {
  const { default: sharp } = await import('sharp')
  if (sharp.counters().process === 0) return
  await sharp({ create: { width: 1, height: 1, channels: 3, background: 'black' } })
    .png()
    .toBuffer()
}
