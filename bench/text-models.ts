// Reads very long answers of a text model, against parsing them, and watches how long the main process is kept from its
// windows. Run with `npm run bench text-models`; at most 100 ms is wanted for the longest block.
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setImmediate, setTimeout } from 'node:timers/promises'
import type { TextProviderConfig } from '#schema/generation/provider-configs'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { GeminiNovelAssetProvider } from '../main/text-models'
import { buildScriptPrompt } from '../main/text-models/storyboard/script-prompt'
import { readSampleStory } from '../stand-ins/sample-stories'
import { answerAssetExtraction, answerScriptAssets } from '../stand-ins/text-model/asset-answers'
import { readStory } from '../stand-ins/text-model/story-reading'
import { answerScript } from '../stand-ins/text-model/storyboard-answer'
import { againstAim } from './figures/against-aim'

const ROUNDS = 5
const STREAM_EVENTS = 60_000
const PIECE_BYTES = 65_536
/**
 * The address is never reached, since measure hands the client its own fetch.
 */
const CONFIG = { provider: 'gemini', apiKey: 'bench', baseUrl: 'http://model.test', textModel: 'any', maxOutputTokens: 65_536 } as const

const sourceText = readSampleStory('zh')
const request: ScriptGenerationRequest = { prompt: '', sourceText, locale: 'zh', shotPlanningMode: 'fixed', targetShotCount: 500 }
/**
 * The answer is made from the prompt of the very request that is sent below, so its shots fit what
 * the client asks for. Where both parts have a key, the assets' part wins.
 */
const script = JSON.stringify({ ...answerScript(buildScriptPrompt(request)), ...answerScriptAssets(storyWithAssets(64), 'zh') })
const assets = JSON.stringify(answerAssetExtraction(storyWithAssets(200), 200, 'zh'))
/**
 * Must be set before the second measure runs, because parseEvents reads it.
 */
const stream = asStream(script)

await measure(
  '500 shots with 64 assets',
  'native',
  asNative(script),
  () => JSON.parse(script),
  (client) => client.generateScript(request),
)
await measure('the same in 60,000 events', 'openai-compatible', stream, parseEvents, (client) => client.generateScript(request))
await measure(
  '200 extracted assets',
  'native',
  asNative(assets),
  () => JSON.parse(assets),
  (client) => client.extractNovelAssets({ text: sourceText, maxCandidates: 200 }),
)

/**
 * Gives the client a prepared answer in place of the network, so its time holds reading and
 * checking but no model. Each round uses a new monitor, so the longest block belongs to that round
 * alone.
 */
async function measure(
  name: string,
  apiMode: TextProviderConfig['apiMode'],
  answer: string,
  plain: () => unknown,
  ask: (client: GeminiNovelAssetProvider) => Promise<unknown>,
): Promise<void> {
  const bytes = Buffer.from(answer)
  // A body can be read only once, so each request gets a new response over the same bytes.
  const fetch = async () => new Response(arrive(bytes))
  const client = new GeminiNovelAssetProvider({ keys: { getTextProviderConfig: () => ({ ...CONFIG, apiMode }) }, fetch })
  const rounds: { ours: number; plain: number; block: number }[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const delays = monitorEventLoopDelay({ resolution: 1 })
    delays.enable()
    // The monitor sees a block only between two of its ticks.
    await setTimeout(5)
    const ours = await timeOf(() => ask(client))
    // Gives the monitor another tick, without which a block at the very end would go unseen.
    await setTimeout(5)
    delays.disable()
    // The plain parsing runs after the monitor is off and so never counts as a block. The monitor
    // gives nanoseconds, hence the division.
    rounds.push({ ours, plain: await timeOf(plain), block: delays.max / 1e6 })
  }
  const median = (key: keyof (typeof rounds)[number]) => rounds.map((round) => round[key]).sort((a, b) => a - b)[ROUNDS >> 1] ?? 0
  console.log(
    `${name} (${(bytes.length / 1e6).toFixed(1)} MB): ${(median('ours') / median('plain')).toFixed(1)} times parsing, ${median('ours').toFixed(0)} ms;`,
    `longest block ${againstAim(median('block'), 100, ' ms')}, in the first round ${rounds[0]?.block.toFixed(0)} ms`,
  )
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** As from a socket: a piece for each turn of the event loop. */
async function* arrive(bytes: Buffer) {
  // The value passed to setImmediate comes back in a later turn, and subarray shares the memory,
  // so the pieces cost no copying.
  for (let start = 0; start < bytes.length; start += PIECE_BYTES) yield await setImmediate(bytes.subarray(start, start + PIECE_BYTES))
}

/**
 * Fills the story up to the wanted number. With 10 of its own and a count of 64 there are 54
 * extras: 32 become people and 22 props. A story that already has more keeps them all.
 */
function storyWithAssets(count: number) {
  const story = readStory(sourceText)
  const own = [story.people, story.places, story.props].flat().length
  const extras = Array.from(
    { length: count - own },
    (_, position) => ({ name: `第${position}位船客`, evidence: '', gender: 'male', ageGroup: 'young' }) as const,
  )
  return { ...story, people: [...story.people, ...extras.slice(0, count / 2)], props: [...story.props, ...extras.slice(count / 2)] }
}

function asNative(text: string): string {
  // The text is JSON inside a JSON string, so the client has two layers to parse, while the plain
  // side parses only the inner one.
  return JSON.stringify({ candidates: [{ content: { parts: [{ text }] } }] })
}

function asStream(text: string): string {
  // Neighbours share a boundary and the last one is the text's length, so nothing is lost or
  // doubled. With 150,000 characters the boundaries are 0, 2, 5 and 7, which gives pieces of two
  // or three.
  const boundary = (event: number) => Math.floor((event * text.length) / STREAM_EVENTS)
  const contents = Array.from({ length: STREAM_EVENTS }, (_, event) => text.slice(boundary(event), boundary(event + 1)))
  return contents
    .map((content) => `data: ${JSON.stringify({ id: 'completion', model: 'any', choices: [{ index: 0, delta: { content } }] })}\n\n`)
    .join('')
}

/**
 * The blank line after each event gives empty strings, which are passed over. The pieces are not
 * joined, so this is the least that reading the stream can cost.
 */
function parseEvents(): unknown {
  return stream.split('\n').map((line) => line && JSON.parse(line.slice('data: '.length)))
}
