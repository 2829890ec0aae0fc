import type { LanguageModelMiddleware } from 'ai'

type Answer = Awaited<ReturnType<NonNullable<LanguageModelMiddleware['wrapStream']>>>
type Part = Answer['stream'] extends ReadableStream<infer Each> ? Each : never

const [OPENING, CLOSING] = ['<think>', '</think>']
const id = 'thoughts-in-text'

/** Some models think in the text itself before they answer. What the answer then says of such tags stays in it. */
export const thoughtsInText: LanguageModelMiddleware = {
  specificationVersion: 'v3',
  async wrapStream({ doStream }) {
    const { stream, ...others } = await doStream()
    return { ...others, stream: stream.pipeThrough(takeThoughts()) }
  },
}

function takeThoughts() {
  /** A text, for as long as it may be thoughts. */
  let held: { start: Part; text: string; isThinking: boolean } | undefined
  return new TransformStream<Part, Part>({
    transform(part, controller) {
      if (part.type === 'text-start') {
        held = { start: part, text: '', isThinking: false }
        return
      }
      if (!held || (part.type !== 'text-delta' && part.type !== 'text-end')) return controller.enqueue(part)
      if (part.type === 'text-delta') held.text += part.delta
      const front = held.text.trimStart()
      if (front.startsWith(OPENING)) {
        if (!held.isThinking) controller.enqueue({ type: 'reasoning-start', id })
        held.isThinking = true
        // Whoever waits is told that the model is at work.
        controller.enqueue({ type: 'reasoning-delta', id, delta: '' })
      }
      const end = held.isThinking ? front.indexOf(CLOSING) : -1
      const isOpen = end < 0 && (held.isThinking || OPENING.startsWith(front))
      if (isOpen && part.type === 'text-delta') return
      if (end > 0) controller.enqueue({ type: 'reasoning-delta', id, delta: front.slice(OPENING.length, end) })
      if (held.isThinking) controller.enqueue({ type: 'reasoning-end', id })
      // Thoughts without an end were none.
      const delta = end > 0 ? front.slice(end + CLOSING.length) : held.text
      controller.enqueue(held.start)
      if (delta) controller.enqueue({ type: 'text-delta', id: part.id, delta })
      if (part.type === 'text-end') controller.enqueue(part)
      held = undefined
    },
  })
}
