import type { ToolResult } from '../engine-contract'
import { ASSISTANT_READ_TOOLS } from './tool-kinds'
import { refusal } from './tool-results'

export interface StepCall {
  /** Runs it, unless what it may build on has failed. To be called when it is its turn. */
  run(action: () => Promise<ToolResult>): Promise<ToolResult>
}

/**
 * The calls that a model makes at once, before it hears how any of them ends. One that has failed leaves what follows without ground: a
 * film would be laid out that has no shots, and its pictures paid for.
 */
export class ModelStep {
  readonly #changes: { tool: string; hasFailed: boolean }[] = []

  /** What never runs has failed, too, such as a call with wrong arguments. */
  add(tool: string): StepCall {
    if (ASSISTANT_READ_TOOLS.has(tool)) return { run: (action) => action() }
    const own = { tool, hasFailed: true }
    const earlier = [...this.#changes]
    this.#changes.push(own)
    return {
      async run(action) {
        // What is stopped has been ordered in an earlier step, and soon costs money.
        const builtOn = tool === 'cancel_generation_task' ? [] : earlier
        const failed = builtOn.find((call) => call.hasFailed && !areSiblings(call.tool, tool))
        if (failed) {
          own.hasFailed = false
          // The user may have declined the other, which is never mended then.
          return refusal(
            `Not run, since ${failed.tool} failed in the same step. Make this call again as soon as all that it needs is there.`,
          )
        }
        const result = await action()
        own.hasFailed = result.isError === true
        return result
      },
    }
  }
}

/** Calls for several shots, or for several of a World's assets, don't build on each other. */
const areSiblings = (one: string, other: string) => one === other || (isOfAsset.test(one) && isOfAsset.test(other))
const isOfAsset = /^(?:create|update)_(?:character|scene|prop)$/
