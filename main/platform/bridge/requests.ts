import type { Namespace } from '#bridge/contract'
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
      if (handler) this.#registered.set(name, { handler, refusal })
    }
  }

  async answer(name: string, args: unknown[], sender: Sender, trusted: boolean): Promise<unknown> {
    const registered = this.#registered.get(name)
    if (!registered) throw new Error(`No handler registered for '${name}'`)
    const { handler, refusal } = registered
    if (!trusted) throw new Error(refusal)
    return typeof handler === 'function' ? handler(sender) : handler.run(handler.input(...args) as never, sender)
  }
}
