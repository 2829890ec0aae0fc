/*
 * Talks to Runway through its SDK: creates the client, turns references into addresses that a task
 * can name, places the order and waits for the video's address. References have to be resolved
 * before createTask, since the task carries their addresses, and the id that it returns is what
 * waitForTask asks about. Creating and polling switch off the client's own retries, because this
 * code decides itself what may be repeated. Failures surface as RunwayVideoProviderError or as
 * what the shared submission helpers make of them.
 */
import { File } from 'node:buffer'
import { readFile } from 'node:fs/promises'
import type RunwayML from '@runwayml/sdk'
import type { TextToVideoCreateParams } from '@runwayml/sdk/resources/text-to-video'
import type { VideoProviderConfig } from '#schema/generation/provider-configs'
import { RUNWAY_API_VERSION } from '#schema/generation/provider-defaults'
import { readString, toRecord, toText } from '#schema/record-reading'
import type { ProgressUpdate } from '../../media-submission'
import { pauseBeforeRepeating } from '../../platform/rate-limits'
import type { LocalStore } from '../../store'
import { type AdapterServices, askForTask, pause } from '../adapter-services'
import { BAD_GATEWAY, isPassingFailure, submissionFailure, submissionUnknown } from '../provider-errors'
import { type Fetch, MB, toWebAddress } from '../provider-http'
import { type KindedReference, normalizeReferenceMimeType } from '../references/reference-media'
import { UPLOAD_TIMEOUT_MS } from '../references/signed-upload'
import { RunwayVideoProviderError } from './runway-task'

export const RUNWAY_TIMEOUT_MS = 60_000
const POLL_INTERVAL_MS = 5000
/** An hour, as long as the studio waits. */
const MAX_POLL_ATTEMPTS = 720
/**
 * Matches the whole code, so 'INTERNAL' and 'INPUT_PREPROCESSING.INTERNAL' count, and a longer
 * code that merely contains one of them does not.
 */
const OWN_FAULT = /^(?:INPUT_PREPROCESSING\.)?INTERNAL$/

export async function createRunwayClient({ apiKey, baseUrl }: VideoProviderConfig, fetch: Fetch): Promise<RunwayML> {
  // Imported here so that the SDK is loaded only once a client is needed.
  const { default: Client } = await import('@runwayml/sdk')
  return new Client({
    apiKey,
    baseURL: baseUrl,
    runwayVersion: RUNWAY_API_VERSION,
    timeout: RUNWAY_TIMEOUT_MS,
    maxRetries: 2,
    logLevel: 'error',
    // The client's time limit ends when this returns, so the body is read here.
    async fetch(input, init) {
      const answer = await fetch(input, init)
      // An HTML page with a success status is no API answer. Passing it on as a bad gateway makes
      // the client treat it as a failure instead of a result.
      const isPage = answer.ok && answer.headers.get('content-type')?.startsWith('text/html')
      // A missing body stays null, since a Response with a status such as 204 may not be given
      // one.
      return new Response(answer.body && (await answer.arrayBuffer()), isPage ? { status: BAD_GATEWAY } : answer)
    },
  })
}

/** The address by which a task names the reference. */
export async function resolveReference(reference: KindedReference, client: RunwayML, store: LocalStore): Promise<string> {
  const { blobHash, url = '', mediaKind: kind } = reference
  // A blob hash takes precedence: with one, the local file is uploaded and the reference's url is
  // ignored.
  if (!blobHash) return normalizeReferenceUrl(url)
  const stored = store.blobs.getAssetFile(blobHash)
  if (!stored) throw new RunwayVideoProviderError(`Reference media ${blobHash} is unavailable locally.`)
  const data = await readFile(stored.filePath)
  // Checked before the upload; exactly 512 bytes and exactly 200 MB are still accepted.
  if (data.length < 512 || data.length > 200 * MB) throw new RunwayVideoProviderError(`Reference ${kind} ${blobHash} has an invalid size.`)
  const file = new File([data], stored.fileName, { type: normalizeReferenceMimeType(kind, stored) })
  const fileMetadata = JSON.stringify({ source: 'tovan-studio', kind })
  // A large file can need more than the client's usual 60 seconds, so this call brings the longer
  // limit of uploads.
  return (await client.uploads.createEphemeral({ file, fileMetadata }, { timeout: UPLOAD_TIMEOUT_MS })).uri
}

function normalizeReferenceUrl(url: string): string {
  if (url.startsWith('runway://')) return url
  const address = toWebAddress(url)
  if (!address?.startsWith('https:')) throw new RunwayVideoProviderError('Runway reference URLs must use HTTPS.')
  return address
}

/** Sent once: the client's own retries carry nothing by which Runway could tell them from a new order. */
export async function createTask(services: AdapterServices, client: RunwayML, task: TextToVideoCreateParams): Promise<string> {
  // Calls itself for each repeat, with repeats counting up from 0. pauseBeforeRepeating judges the
  // answer and that count, and undefined from it ends the chain.
  const order = (repeats: number): Promise<unknown> =>
    client.textToVideo.create(task, { maxRetries: 0 }).catch(async (error: unknown) => {
      const { status, headers, error: body } = toRecord(error)
      // Without a status and headers there is no answer to judge, so the order is not sent again.
      if (typeof status !== 'number' || !(headers instanceof Headers)) throw submissionFailure(RunwayVideoProviderError, error)
      // The client has already parsed the body, so it is turned back into text. JSON.stringify
      // gives undefined for an absent body, hence the fallback.
      const answer = { status, headers, text: JSON.stringify(body) ?? '' }
      const wait = pauseBeforeRepeating(answer, repeats)
      if (wait === undefined) throw submissionFailure(RunwayVideoProviderError, error, answer)
      await pause(services, wait)
      return order(repeats + 1)
    })
  // The client gives nothing for an empty answer.
  const id = readString(await order(0), 'id')
  // The request went through, so a task may exist even though its id is not known. The error
  // therefore says unknown rather than failed.
  if (!id) throw submissionUnknown(RunwayVideoProviderError, 'Runway create response did not include a task id.')
  return id
}

/** The address of the video. */
export async function waitForTask(
  services: AdapterServices,
  client: RunwayML,
  taskId: string,
  report: (update: ProgressUpdate) => void,
): Promise<string> {
  for (let pollAttempt = 1; pollAttempt <= MAX_POLL_ATTEMPTS; pollAttempt += 1) {
    // The first question goes out at once, so 720 attempts hold 719 pauses of five seconds.
    if (pollAttempt > 1) await pause(services, POLL_INTERVAL_MS)
    // A passing failure leaves task undefined: the attempt is used up without a report, and
    // polling goes on. Other errors end the wait, though the task itself may still be running.
    const task = await askForTask(services, () => client.tasks.retrieve(taskId, { maxRetries: 0 })).catch((error: unknown) => {
      if (!isPassingFailure(error)) throw error
    })
    if (!task) continue
    // Progress is a fraction, so 0.42 while running is reported as 'running:42'.
    const providerStatus = task.status === 'RUNNING' ? `running:${Math.round(task.progress * 100)}` : task.status.toLowerCase()
    report({ stage: 'polling', pollAttempt, providerStatus })
    if (task.status === 'FAILED') {
      const { failure, failureCode = '' } = task
      // Only faults on Runway's side get this code; for the others it stays undefined, and the
      // message carries the failure.
      const code = OWN_FAULT.test(failureCode) ? 'PROVIDER_UNAVAILABLE' : undefined
      throw new RunwayVideoProviderError(`Runway task failed: ${failure}${failureCode ? ` (${failureCode})` : ''}`, { code })
    }
    if (task.status === 'CANCELLED') throw new RunwayVideoProviderError('Runway task was cancelled.')
    // Whatever is neither failed, cancelled nor succeeded is still under way.
    if (task.status !== 'SUCCEEDED') continue
    const url = task.output.map(toText).find((text) => text !== '')
    if (!url) throw new RunwayVideoProviderError('Runway task completed without a video URL.')
    if (new URL(url).protocol !== 'https:') throw new RunwayVideoProviderError('Runway result URL must use HTTPS.')
    return url
  }
  throw new RunwayVideoProviderError('Runway task polling timed out.')
}
