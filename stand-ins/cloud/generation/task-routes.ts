/*
 * Leads a task through its life around the submission: preparing it, checking its prompt, agreeing
 * on a price, reading its status, finding it by its run and ending it. Handlers with a task in
 * their path look it up for the caller's account, so a task of another account is not found. A
 * quote leaves its price on the task, where a media submission takes it ahead of the list price.
 */
import { toList, toRecord, toText } from '#schema/record-reading'
import type { Route } from '../../loopback-service'
import { cloudRefusal } from '../cloud-desk'
import { priceChanged, tariffPriceOf } from './catalogue'
import { type GenerationDesk, taskPath } from './generation-desk'
import { describeTask, isRunning } from './tasks'

/** Steps: "capabilities", "prepare", "preflight", "quote", "poll", "resume", "recovery", "close", "cancel". */
export function taskRoutes({ accounts, catalogue, tasks, blockedTerms }: GenerationDesk): Route[] {
  return [
    { method: 'GET', path: '/v1/capabilities', step: 'capabilities', answer: () => ({ json: catalogue.describe() }) },
    {
      method: 'POST',
      path: '/v1/generation-tasks',
      step: 'prepare',
      async answer(request) {
        const { json } = request
        const task = tasks.prepare(accounts.of(request).id, toText(json.kind), json, toRecord(json.input_json))
        return { json: { task: await describeTask(task) } }
      },
    },
    {
      method: 'POST',
      path: taskPath('/prompt-preflight'),
      step: 'preflight',
      answer(request) {
        // Checks the prompt stored with the task, not the body of this request. Only the prompt is
        // lowercased, so a term has to be in lower case to match; it also matches inside a longer
        // word.
        const prompt = toText(tasks.of(request).input.prompt).toLowerCase()
        const hits = blockedTerms.filter((term) => prompt.includes(term)).map((term) => ({ term }))
        if (hits.length > 0) throw cloudRefusal(422, 'GENERATION_PROMPT_POLICY_BLOCKED', 'The prompt has restricted terms.', { hits })
        return { json: {} }
      },
    },
    {
      method: 'POST',
      path: taskPath('/video-input-quote'),
      step: 'quote',
      answer(request) {
        const task = tasks.of(request)
        const { tariff_version, references, expected_credits } = request.json
        const { options, aspect_ratio, duration_seconds } = task.input
        // No references add up to 0. A missing duration makes the sum NaN, which equals no
        // expected price, so the quote is refused.
        const inputSeconds = toList(references).reduce<number>((sum, video) => sum + Number(toRecord(video).duration_seconds), 0)
        const credits = tariffPriceOf(tariff_version, toRecord(options).resolution, aspect_ratio, Number(duration_seconds), inputSeconds)
        if (credits !== expected_credits) throw priceChanged()
        task.lockedCredits = credits
        return { json: { credits } }
      },
    },
    {
      method: 'GET',
      path: taskPath(''),
      step: 'poll',
      async answer(request) {
        const task = tasks.of(request)
        // Goes before the description so that the answer shows the new status. With runningPolls
        // at 2, two reads show the task processing and the third finishes it.
        await tasks.poll(task)
        return { json: await describeTask(task) }
      },
    },
    {
      method: 'POST',
      path: taskPath('/resume'),
      step: 'resume',
      answer: (request) => ({ json: { enqueued: isRunning(tasks.of(request)) } }),
    },
    {
      method: 'GET',
      path: '/v1/generation-tasks/recovery',
      step: 'recovery',
      // The path pattern of a single task asks for an id that starts with gentask_, so it doesn't
      // catch this path.
      async answer(request) {
        const { run_id = '', kind, ...place } = Object.fromEntries(request.url.searchParams)
        const task = tasks.ofRun(accounts.of(request).id, run_id)
        // Each stored place field must have the same value in the query, and one that is undefined
        // on the task must be absent there. Other parameters are ignored.
        const isAsked = task && task.kind === kind && Object.entries(task.place).every(([field, value]) => place[field] === value)
        if (!isAsked) throw cloudRefusal(404, 'RESOURCE_NOT_FOUND', 'No task belongs to this run.')
        return { json: await describeTask(task) }
      },
    },
    {
      method: 'POST',
      path: taskPath('/close-prepared'),
      step: 'close',
      async answer(request) {
        const task = tasks.of(request)
        // Any other status is left alone, so closing twice changes nothing.
        if (task.status === 'pending') {
          task.failure = { code: 'CLOUD_TASK_NOT_SUBMITTED', message: 'The task was closed before its submission.' }
          tasks.end(task, 'failed')
        }
        return { json: await describeTask(task) }
      },
    },
    {
      method: 'POST',
      path: taskPath('/cancel'),
      step: 'cancel',
      async answer(request) {
        const task = tasks.of(request)
        // Settled before end runs, because end changes the status that this reads. A pending task
        // can be cancelled too, but has paid nothing and gets 0 back.
        const canCancel = isRunning(task) || task.status === 'pending'
        const refunded_credits = canCancel ? tasks.end(task, 'canceled') : 0
        return { json: { task: await describeTask(task), cancellation_mode: canCancel ? 'cancel_refund' : 'none', refunded_credits } }
      },
    },
  ]
}
