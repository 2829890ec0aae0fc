declare const signature: unique symbol

/** One question of the page that one handler in the main process answers. */
export interface Request<Call extends (...args: never[]) => Promise<unknown>> {
  readonly kind: 'request'
  readonly [signature]?: Call
}

/** News from the main process. The page subscribes with a method whose name begins with `on`. */
export interface Event<Payload> {
  readonly kind: 'event'
  readonly [signature]?: Payload
}

/** A method that the page script answers itself, in `page/own-methods.ts`. */
export interface PageMethod<Method extends (...args: never[]) => unknown> {
  readonly kind: 'page-method'
  readonly [signature]?: Method
}

export function request<Call extends (...args: never[]) => Promise<unknown>>(): Request<Call> {
  return { kind: 'request' }
}

export function event<Payload = void>(): Event<Payload> {
  return { kind: 'event' }
}

export function pageMethod<Method extends (...args: never[]) => unknown>(): PageMethod<Method> {
  return { kind: 'page-method' }
}

/** What the interface calls for a method of the contract. */
export type PageFunction<Method> =
  Method extends Request<infer Call>
    ? Call
    : Method extends Event<infer Payload>
      ? (listener: (payload: Payload) => void) => () => void
      : Method extends PageMethod<infer Own>
        ? Own
        : never
