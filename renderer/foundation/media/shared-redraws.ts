/** Drawing takes at most one part in so many of the time while pictures keep coming. */
const REST_PER_DRAWING = 3
const LONGEST_REST_MS = 500

const waiting = new Set<() => void>()
let isResting = false

/**
 * Shows something that has just come. On a canvas of thousands of nodes, each redraw takes so long that hundreds of pictures with one
 * each would hold each other up for a minute. So what comes soon after a redraw is shown together with the next, the sooner the quicker
 * the page is.
 */
export function showWithOthers(show: () => void): void {
  waiting.add(show)
  if (!isResting) showWaiting()
}

function showWaiting() {
  isResting = waiting.size > 0
  if (!isResting) return
  const began = performance.now()
  const shows = [...waiting]
  waiting.clear()
  for (const show of shows) {
    try {
      show()
    } catch (error) {
      console.error('[TovanStudio][media] A picture could not be shown.', error)
    }
  }
  const preparing = performance.now() - began
  requestAnimationFrame((frameBegan) => {
    // The next task comes when the page has been drawn.
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      const drawing = preparing + performance.now() - Math.max(frameBegan, began)
      setTimeout(showWaiting, Math.min(drawing * REST_PER_DRAWING, LONGEST_REST_MS))
    }
    port2.postMessage(undefined)
  })
}
