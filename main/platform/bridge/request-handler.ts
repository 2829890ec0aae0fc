import type { EventName, EventPayload, Namespace, RequestsOf } from '#bridge/contract'
import type { AppWindow } from '../windows/app-window'

/** The page that asks. */
export interface Sender {
  readonly window: AppWindow
  /** Reaches the window that asked, whatever page it shows by then; nothing happens once it is closed. */
  send<Name extends EventName>(event: Name, payload: EventPayload<Name>): void
  /** Whether the page that asked is still there to take the answer. */
  isListening(): boolean
}

type Answer<Result> = Result | Promise<Result>

/** Checked arguments and what is done with them. Made by `answer`. */
export interface RequestHandler<Args extends unknown[], Result> {
  input(...args: unknown[]): Args
  run(args: never, sender: Sender): Answer<Result>
}

type HandlerOf<Call> = Call extends (...args: infer Args) => Promise<infer Result>
  ? RequestHandler<Args, Result> | (Args extends [] ? (sender: Sender) => Answer<Result> : never)
  : never

/** Handlers for some or all requests of a namespace. A request without arguments may have a plain function. */
export type Handlers<Group extends Namespace> = { [Name in keyof RequestsOf<Group>]?: HandlerOf<RequestsOf<Group>[Name]> }

/**
 * Answers one request. `input` gets what the page sent, whatever that is, and returns the arguments for `run`;
 * when one is wrong it throws the message that the interface will see.
 */
export function answer<Args extends unknown[] | [], Result>(
  input: (...args: unknown[]) => Args,
  run: (...args: [...Args, Sender]) => Answer<Result>,
): RequestHandler<Args, Result> {
  return { input, run: (args: Args, sender) => run(...args, sender) }
}
