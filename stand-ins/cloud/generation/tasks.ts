import { randomUUID } from 'node:crypto'
import { type JsonRecord, toText } from '#schema/record-reading'
import type { RecordCharge, ServiceRequest } from '../../loopback-service'
import { type CloudDesk, cloudRefusal } from '../cloud-desk'
import type { ListedModel } from './catalogue'

export interface CloudTask {
  id: string
  ownerId: string
  kind: string
  status: 'pending' | 'queued' | 'processing' | 'succeeded' | 'failed' | 'canceled'
  idempotencyKey: string
  place: JsonRecord
  /** What was prepared, and then what was submitted. */
  input: JsonRecord
  lockedCredits?: number
  paid?: Order
  polls: number
  failure?: { code: string; message: string }
  output?: Promise<JsonRecord>
}

/** What a submission asks for. */
export interface Order {
  model: ListedModel
  credits: number
  make(): Promise<JsonRecord>
}

/** A task moves on when it is read. Credits are taken at its submission, and given back when it fails or is cancelled. */
export class CloudTasks {
  readonly all: CloudTask[] = []
  /** How many status reads find a task running. It counts for the tasks under way too. */
  runningPolls = 0
  readonly #desk: CloudDesk
  readonly #failures: NonNullable<CloudTask['failure']>[] = []

  constructor(desk: CloudDesk) {
    this.#desk = desk
  }

  /** The next task is accepted and then fails. */
  failNextTask(code: string, message: string): void {
    this.#failures.push({ code, message })
  }

  /** A key that is known gives the task that it made. */
  prepare(ownerId: string, kind: string, body: JsonRecord, input: JsonRecord): CloudTask {
    const { workspace_id, target_type, target_id } = body
    const idempotencyKey = toText(body.idempotency_key)
    if (!idempotencyKey || !workspace_id)
      throw cloudRefusal(422, 'REQUEST_VALIDATION_FAILED', 'idempotency_key and workspace_id are required.')
    const known = this.ofRun(ownerId, idempotencyKey)
    if (known) return known
    const place = { workspace_id, target_type, target_id }
    const task: CloudTask = { id: `gentask_${randomUUID()}`, ownerId, kind, status: 'pending', idempotencyKey, place, input, polls: 0 }
    this.all.push(task)
    return task
  }

  /** The task of a key, whether that is the preparation's or the submission's. */
  ofRun(ownerId: string, key: string): CloudTask | undefined {
    const runOf = (text: string) => text.replace(/:prepare-(image|video)$/, '')
    return this.all.find((task) => task.ownerId === ownerId && runOf(task.idempotencyKey) === runOf(key))
  }

  /** The one that the path names. */
  of(request: ServiceRequest, id: unknown = request.params.task): CloudTask {
    const ownerId = this.#desk.accounts.of(request).id
    const task = this.all.find((candidate) => candidate.id === id && candidate.ownerId === ownerId)
    if (!task) throw cloudRefusal(404, 'RESOURCE_NOT_FOUND', 'There is no such task.')
    return task
  }

  submit(task: CloudTask, input: JsonRecord, order: Order, charge: RecordCharge): void {
    if (order.credits > 0) {
      this.#desk.credits.consume(task.ownerId, order.credits, purposeOf(task))
      charge({ model: order.model.id, amount: order.credits, unit: 'credits', taskId: task.id })
    }
    const idempotencyKey = toText(input.idempotency_key)
    Object.assign(task, { status: 'queued', input, idempotencyKey, paid: order, polls: 0, failure: this.#failures.shift() })
  }

  async poll(task: CloudTask): Promise<void> {
    if (!isRunning(task)) return
    task.status = 'processing'
    if (task.polls++ < this.runningPolls) return
    if (task.failure) return void this.end(task, 'failed')
    await (task.output ??= task.paid!.make())
    if (isRunning(task)) task.status = 'succeeded'
  }

  /** Gives the credits that were refunded. */
  end(task: CloudTask, status: 'failed' | 'canceled'): number {
    const credits = task.paid?.credits ?? 0
    if (credits > 0) this.#desk.credits.refund(task.ownerId, credits, purposeOf(task))
    task.status = status
    return credits
  }
}

export const isRunning = ({ status }: CloudTask) => status === 'queued' || status === 'processing'

export async function describeTask(task: CloudTask) {
  const { id, kind, status, paid } = task
  const failure = status === 'failed' ? task.failure : undefined
  return {
    ...{ id, kind, status, ...task.place, idempotency_key: task.idempotencyKey, model_id: paid?.model.id, model_name: paid?.model.name },
    stage: status === 'queued' ? 'submitting' : status,
    cancellation_mode: isRunning(task) ? 'cancel_refund' : 'none',
    refundable_credits: isRunning(task) ? paid?.credits : 0,
    error_code: failure?.code,
    error_json: failure,
    output_json: status === 'succeeded' ? await task.output : null,
  }
}

function purposeOf({ id, kind }: CloudTask) {
  return { reason: '', generation_kind: kind, generation_task_id: id }
}
