import type { JsonRecord } from '#schema/record-reading'
import { improvise } from './improvised-steps'

/** What the model is shown at a step. */
export interface AssistantView {
  instructions: string
  /** The latest message of the user, with all that the studio adds to it. */
  request: string
  /** What user and model have said before that message. */
  conversation: string
  /** Pictures and sounds in that message. */
  mediaCount: number
  /** Of the calls since that message. A result is parsed when it is JSON. */
  results: { name: string; value: unknown }[]
  tools: string[]
}

export interface AssistantCall {
  name: string
  args?: JsonRecord
}

/** With calls, the studio comes back for another step. */
export interface AssistantStep {
  text?: string
  calls?: AssistantCall[]
  /** The calls are made at once, also of tools that it wasn't offered: it knows their names from what it has read. */
  fromMemory?: boolean
  /** The answer has met the output limit. */
  cutOff?: boolean
  /** Between the pieces of the text. */
  pauseMs?: number
}

/** A function can use earlier results, or keep the model thinking until a promise settles. */
export type ScriptedStep = AssistantStep | ((view: AssistantView) => AssistantStep | Promise<AssistantStep>)

/** A model that calls tools: as it is told, and by a few words of the request when it has been told nothing. */
export class ScriptedAssistant {
  /** One for each step that was asked for. */
  readonly views: AssistantView[] = []
  readonly #script: ScriptedStep[] = []

  /** Each counts for one answer. */
  script(...steps: ScriptedStep[]): void {
    this.#script.push(...steps)
  }

  async answer(view: AssistantView): Promise<AssistantStep> {
    this.views.push(view)
    const planned = this.#script.shift()
    const step = typeof planned === 'function' ? await planned(view) : (planned ?? improvise(view))
    const missing = step.calls?.filter(({ name }) => !view.tools.includes(name)) ?? []
    if (missing.length === 0 || step.fromMemory) return step
    // A model calls only what it is offered, so it first asks for the rest, once.
    if (view.results.at(-1)?.name === DISCOVERY) return { text: `I have no tool called ${missing[0]?.name}.` }
    if (planned) this.#script.unshift(step)
    return { calls: [{ name: DISCOVERY, args: { names: missing.map(({ name }) => name) } }] }
  }
}

const DISCOVERY = 'discover_studio_tools'
