import { answer, type RequestHandler, type Sender } from '../../platform/bridge'
import { requireString } from './argument-readers'

type Answer<Result> = Result | Promise<Result>

/** A request that names one thing. */
export function byId<Result>(label: string, run: (id: string, sender: Sender) => Answer<Result>): RequestHandler<[string], Result> {
  return answer((id) => [requireString(id, label)], run)
}

/** A request with one argument that `read` checks. */
export function byInput<Input, Result>(
  read: (value: unknown) => Input,
  run: (input: Input, sender: Sender) => Answer<Result>,
): RequestHandler<[Input], Result> {
  return answer((input) => [read(input)], run)
}

/** A request that names one thing and tells something of it. */
export function byIdAndInput<Input, Result>(
  label: string,
  read: (value: unknown) => Input,
  run: (id: string, input: Input) => Answer<Result>,
): RequestHandler<[string, Input], Result> {
  return answer<[string, Input], Result>((id, input) => [requireString(id, label), read(input)], run)
}
