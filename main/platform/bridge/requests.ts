/*
 * Maps full names such as `system.openExternalUrl` to their handlers, each with the refusal text
 * given at registration. `add` fills the map, `answer` looks a request up and runs it, and
 * `listUnanswered` compares the map with the contract.
 */
import { contract, type Namespace } from '#bridge/contract'
import type { Handlers, RequestHandler, Sender } from './request-handler'

interface Registered {
  handler: RequestHandler<unknown[], unknown> | ((sender: Sender) => unknown)
  refusal: string
}

/** Every request that the main process answers, by its full name. */
export class Requests {
  readonly #registered = new Map<string, Registered>()

  add<Group extends Namespace>(namespace: Group, handlers: Handlers<Group>, refusal = 'Untrusted connection request.') {
    for (const [method, handler] of Object.entries<Registered['handler'] | undefined>(handlers)) {
      const name = `${namespace}.${method}`
      if (this.#registered.has(name)) throw new Error(`Two handlers answer '${name}'.`)
      // A method listed as undefined is left out and so still counts as unanswered.
      if (handler) this.#registered.set(name, { handler, refusal })
    }
  }

  /** The requests of the contract that nobody answers. */
  listUnanswered(): string[] {
    return Object.entries(contract)
      .flatMap(([namespace, methods]) =>
        Object.entries(methods).flatMap(([name, { kind }]) => (kind === 'request' ? `${namespace}.${name}` : [])),
      )
      .filter((name) => !this.#registered.has(name))
  }

  async answer(name: string, args: unknown[], sender: Sender, trusted: boolean): Promise<unknown> {
    const registered = this.#registered.get(name)
    if (!registered) throw new Error(`No handler registered for '${name}'`)
    const { handler, refusal } = registered
    if (!trusted) throw new Error(refusal)
    // A plain function gets only the sender. Otherwise `input` goes first: when it throws, `run`
    // is not called and the promise rejects with that error.
    return typeof handler === 'function' ? handler(sender) : handler.run(handler.input(...args) as never, sender)
  }
}
