import { failureMessage } from '#schema/generation/technical-message'
import type { GenerationProgressEvent, ProgressListener } from '#schema/generation/progress'

interface Receipt {
  id: string
  remoteId?: string
}

interface ReceiptStore<Config, Request, Task> {
  create(capability: 'image' | 'video', protocol: 'kie', config: Config, input: Request): Task | Promise<Task>
  write(task: Task): void | Promise<void>
}

/** Ties a submission to a stored receipt, by whose id the interface knows the task and a restart finds it again. */
export class MediaSubmissionBinding<Config, Request, Task extends Receipt> {
  readonly #createReceipt: () => Task | Promise<Task> | undefined
  readonly #receipts: ReceiptStore<Config, Request, Task> | undefined
  readonly #listener: ProgressListener | undefined
  #task: Task | undefined
  #latest: GenerationProgressEvent | undefined

  constructor(
    receipts: ReceiptStore<Config, Request, Task> | undefined,
    capability: 'image' | 'video',
    config: Config,
    request: Request,
    listener?: ProgressListener,
  ) {
    this.#createReceipt = () => receipts?.create(capability, 'kie', config, request)
    this.#receipts = receipts
    this.#listener = listener
  }

  readonly progress: ProgressListener = (event) => {
    this.#latest = event
    this.#listener?.({ ...event, taskId: this.#task?.id ?? event.taskId })
  }

  /**
   * The receipt is stored, and its id told, before the provider hears of anything. Gives the provider's task id. An order in place of a
   * refused one takes over its receipt: if the program ended before the canvas had stored another id, the refused one would be followed.
   */
  async submit(operation: () => Promise<string>): Promise<string> {
    if (this.#task) await this.#receipts?.write(this.#task)
    const task = this.#task ?? (await this.#createReceipt())
    this.#task = task
    if (task && this.#latest) this.progress(this.#latest)
    const remoteId = await operation()
    if (task) await recordPaidTask(() => this.#receipts?.write({ ...task, remoteId }))
    return remoteId
  }
}

/** The user may remove the provider, and with it the receipts, at any time. That ends no run that is paid for. */
export async function recordPaidTask(write: () => void | Promise<void>): Promise<void> {
  try {
    await write()
  } catch (error) {
    console.warn('[generation] A paid task could not be recorded, and is lost if the studio ends now.', failureMessage(error))
  }
}
