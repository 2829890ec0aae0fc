/*
 * Connects the scripted assistant to two wire formats. A request is checked, measured, read into a
 * view, answered with a step, charged, and written out in the format it came in.
 */
import type { Route } from '../../loopback-service'
import { CHAT_PATH, chatProtocol, checkWindow, geminiProtocol, type WireProtocol } from '../wire-protocols'
import type { ScriptedAssistant } from './scripted-assistant'
import { chatToolProtocol, geminiToolProtocol, measureStep, streamEvents, type ToolProtocol } from './tool-protocols'

/** The requests that offer tools. Their step is "assistant". */
export function assistantRoutes(assistant: ScriptedAssistant, apiKey: string, contextWindow = () => Infinity): Route[] {
  const route = (path: RegExp, plain: WireProtocol, protocol: ToolProtocol): Route => ({
    method: 'POST',
    path,
    // Requests without tools don't match here, which leaves the same paths open to other routes.
    when: ({ json }) => json.tools !== undefined,
    step: 'assistant',
    async answer(request, charge) {
      plain.check(request, apiKey)
      // Measured with an empty step, as no answer exists yet, and before the assistant takes one
      // off its script.
      checkWindow(contextWindow(), measureStep(request, {}).input, plain.read(request).tokenLimit)
      const step = await assistant.answer(protocol.read(request))
      const usage = measureStep(request, step)
      charge({ model: plain.read(request).model, amount: usage.input + usage.output, unit: 'tokens' })
      const events = protocol.events(step, usage, request)
      // Only the chat format can go unstreamed; its events are then a single whole answer.
      return plain === chatProtocol && !request.json.stream ? { json: events[0] } : streamEvents(events, step.pauseMs)
    },
  })
  return [
    route(/^\/v1beta\/models\/(?<model>[^/]+):streamGenerateContent$/u, geminiProtocol, geminiToolProtocol),
    route(CHAT_PATH, chatProtocol, chatToolProtocol),
  ]
}
