/*
 * Reads billing records out of a stream of server-sent events while its bytes travel on to the
 * consumer. The watcher splits a decoded copy into lines, and each line that may hold a record is
 * parsed and validated before the callback gets it.
 */
import { numberOr, toRecord } from '#schema/record-reading'
import type { AssistantBillingRecord } from '#schema/records/assistant-engines'
import { parseEmbeddedJson } from '../../../db'

/** Nothing for a record that can't be booked: its request then stays open. */
export function readBillingRecord(value: unknown): AssistantBillingRecord | undefined {
  const { task_id, ...amounts } = toRecord(value)
  // The fallback of -1 fails the check for `count >= 0`, so a missing amount voids the record
  // while a real 0 is accepted.
  const amount = (key: string) => numberOr(amounts[key], -1)
  const counts = { input_tokens: amount('input_tokens'), output_tokens: amount('output_tokens'), credits: amount('credits') }
  return typeof task_id === 'string' && Object.values(counts).every((count) => count >= 0) ? { task_id, ...counts } : undefined
}

/** Passes a stream of events on unchanged, and reports the billing records in it. */
export function watchBilling(
  events: ReadableStream<Uint8Array>,
  onRecord: (record: AssistantBillingRecord) => void,
  explainFailure: (error: unknown) => Error,
): ReadableStream<Uint8Array> {
  const reader = events.getReader()
  const decoder = new TextDecoder()
  let unfinished = ''
  const inspect = (line: string) => {
    // The cheap search for the name spares ordinary text events the parsing.
    if (!line.startsWith('data:') || !line.includes('tovan_billing')) return
    const record = readBillingRecord(toRecord(parseEmbeddedJson(line.slice('data:'.length).trim())).tovan_billing)
    if (record) onRecord(record)
  }
  return new ReadableStream({
    async pull(controller) {
      try {
        const { done, value } = await reader.read()
        // With `stream` set, the decoder holds back the bytes of a character that is cut between
        // two chunks. The last call, without a value, flushes them.
        const lines = (unfinished + decoder.decode(value, { stream: !done })).split('\n')
        // The last piece may be half a line and waits for the next chunk. At the end it is
        // inspected as it is, so a final record needs no line feed.
        unfinished = done ? '' : (lines.pop() ?? '')
        lines.forEach(inspect)
        // The lines are inspected first, so a record is reported before the consumer receives the
        // chunk that completes it.
        if (done) controller.close()
        else controller.enqueue(value)
      } catch (error) {
        controller.error(explainFailure(error))
      }
    },
    cancel: (reason) => reader.cancel(reason),
  })
}
