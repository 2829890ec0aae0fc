/*
 * Walks the contract and picks a function by each entry's kind: the page's own, a subscription, or
 * a forwarded request. The contract's keys joined by a dot become the names that travel over the
 * connection.
 */
import { contract, type EventName, type TovanApi } from '../contract'
import type { Connection } from './connection'
import { ownMethods } from './own-methods'
import { withPricingExpectation } from './pricing-expectation'

/** Makes the interface's `window.tovan`: one function for each method of the contract. */
export function createTovanApi(connection: Connection, files: Map<number, File>): TovanApi {
  // One wrapper for all namespaces, so that an account answer reaches every later priced request.
  const send = withPricingExpectation((request, args) => connection.request(request, args))
  const own = ownMethods(connection, files) as Record<string, unknown>
  const api: Record<string, object> = {}
  for (const [namespace, methods] of Object.entries(contract)) {
    const functions: Record<string, unknown> = {}
    for (const [method, { kind }] of Object.entries(methods)) {
      const name = `${namespace}.${method}`
      if (kind === 'page-method') functions[method] = own[name]
      else if (kind === 'event') functions[method] = (listener: () => void) => connection.subscribe(name as EventName, listener)
      else functions[method] = (...args: unknown[]) => send(name, args)
    }
    // Frozen one by one, because the freeze of `api` below does not reach into its namespaces.
    api[namespace] = Object.freeze(functions)
  }
  return Object.freeze(api) as TovanApi
}
