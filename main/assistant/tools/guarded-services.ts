import { TOOL_CALL_LIMIT_MS } from '#schema/records/production-tools'
import { giveSeenNodes, type ProductionServices } from '../../production-tools'
import type { StudioHarness } from '../harness/studio-harness'

type Around = (method: string, call: () => unknown) => unknown

/** What the store shares with its parts, and no part itself. */
const STORE_INTERNALS: unknown[] = ['db', 'repositories']
/** Within one call, with a minute for its answer. */
export const PATIENCE_SECONDS = TOOL_CALL_LIMIT_MS / 1000 - 60

/** The services as a conversation's tools get them: every call checks the access first, and the store's go through the harness. */
export function guardServices(services: ProductionServices, harness: StudioHarness, checkAccess: () => void): ProductionServices {
  const checked: Around = (_method, call) => {
    checkAccess()
    return call()
  }
  // A stop may have come while an order was being checked.
  const ordering: Around = (method, call) => {
    if (method === 'submitBatch') harness.assertRunning()
    return checked(method, call)
  }
  const journaled: Around = (method, call) => checked(method, () => harness.domain(method, call))
  const localStore = guard(services.localStore, journaled, (part, name) => (STORE_INTERNALS.includes(name) ? part : guard(part, journaled)))
  giveSeenNodes(harness.state, localStore)
  const { capabilityService, generationTasks } = services
  return {
    ...services,
    localStore,
    capabilityService: guard(capabilityService, checked),
    generationTasks: guard(generationTasks, ordering),
    patienceSeconds: PATIENCE_SECONDS,
  }
}

function guard<Service extends object>(service: Service, around: Around, guardPart?: (part: object, name: PropertyKey) => object): Service {
  return new Proxy(service, {
    // Always with the service itself as receiver: a proxy has none of its private fields.
    get(target, name) {
      const value: unknown = Reflect.get(target, name)
      if (typeof value === 'function') return (...args: unknown[]) => around(String(name), () => Reflect.apply(value, target, args))
      return guardPart && typeof value === 'object' && value !== null ? guardPart(value, name) : value
    },
  })
}
