// How the database grows with a conversation's steps, and what a long conversation costs at each save and each read.
import { EventEmitter, once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AssistantSkills, DesktopAgentRuntime, type Engines } from '../main/assistant'
import { ProductionGuide } from '../main/production-guide'
import { createGenerationQueue, type ProductionServices } from '../main/production-tools'
import { LocalStore } from '../main/store'

/**
 * The loop below runs from 0 to STEPS inclusive, so 101 steps are played and sizes has the indexes
 * 0 to 100.
 */
const [STEPS, CALLS_PER_STEP, ROUNDS] = [100, 5, 50]

const userDataFolder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const store = new LocalStore({ userDataFolder })
const { id: projectId } = store.projects.createProject('Long')
const { id: worldId } = store.worlds.createWorld({ name: 'Harbour' })
const sizes: number[] = []
/**
 * Carries the end of the turn from the played engine to the script, which waits for it before it
 * reads the sizes.
 */
const turn = new EventEmitter()

/** Plays a model that makes a prop and reads four times at each step, and is sent the whole history every time. */
const connectBuiltin: Engines['connectBuiltin'] = (tools, options) => ({
  close() {},
  async send(prompt) {
    const { harness, definitions } = tools
    const messages: object[] = [{ role: 'user', content: prompt }]
    for (let step = 0; step <= STEPS; step++) {
      // The history grows by two messages a step: one at step 0, 201 at step 100. Archiving it
      // whole each time is what shows whether the database grows in proportion or with the square.
      harness.archiveStepInput({ messages, instructions: options.instructions, tools: definitions })
      harness.settleText(harness.reserveText(1000, 0), 900, 0)
      const results = [await tools.call('create_prop', { worldId, name: `Prop ${step}`, description: 'Brass, worn by hands. '.repeat(20) })]
      // With the prop made above, four reads bring the step to its five calls.
      while (results.length < CALLS_PER_STEP) results.push(await tools.call('get_project_context', { query: `${step}` }))
      messages.push({ role: 'assistant', content: `Step ${step}` }, { role: 'tool', content: results })
      // Pages times page size gives the size of the database in bytes, with free pages counted
      // too.
      sizes.push(Number(store.db.pragma('page_count', { simple: true })) * Number(store.db.pragma('page_size', { simple: true })))
    }
    options.onEvent({ type: 'text', text: 'Done.' })
    turn.emit('ended')
  },
})

const runtime = new DesktopAgentRuntime({
  services: {
    localStore: store,
    capabilityService: { getLocalGenerationRouting: async () => ({ video: null }) },
    generationTasks: createGenerationQueue({ localStore: store, capabilityService: {} as never, renderWorker: {} as never }),
  } as unknown as ProductionServices,
  engines: { connectBuiltin } as Engines,
  skills: new AssistantSkills(new ProductionGuide(join(import.meta.dirname, 'agent-skill/guide.json'))),
})
/**
 * The limits leave room for all 101 steps, so the turn isn't cut short. No media is needed, as the
 * played model makes props and reads.
 */
const budget = { textCalls: 200, totalTokens: 1_000_000, mediaGenerations: 0, concurrentGenerations: 1, minutes: 60 }
await runtime.sendAuthorized({ projectId, engine: 'builtin', editable: true, prompt: 'Furnish the harbour', budget })
// The listener is attached after sendAuthorized has resolved, so the turn must still be running
// then; an event sent earlier would be missed.
await once(turn, 'ended')

/**
 * Growth from step 0 to 50 and from 50 to 100. Step 0 is the starting point, so what was stored
 * before it doesn't count. If size went with the square, the halves would be 2,500 and 10,000 -
 * 2,500 = 7,500, hence the 3 in the text below.
 */
const [early, late] = [sizes[STEPS / 2]! - sizes[0]!, sizes[STEPS]! - sizes[STEPS / 2]!]
console.log(
  `${STEPS} steps: ${((early + late) / STEPS / 1024).toFixed(1)} KiB a step; the second half takes ${(late / early).toFixed(2)} times the room of the first (1 is in proportion, 3 the square)`,
)

const state = runtime.state(projectId)!
const update = store.db.prepare('UPDATE local_assistant_conversations SET state_json = ? WHERE id = ?')
/**
 * The baseline includes turning the state into JSON, and it writes to the row of this same
 * conversation.
 */
const plain = timed(() => update.run(JSON.stringify(touched()), state.conversationId))
for (const [name, work] of Object.entries({
  save: () => store.assistant.saveAssistantConversation(null, touched()),
  read: () => runtime.state(projectId),
})) {
  const ms = timed(work)
  console.log(
    `A ${name} with ${(STEPS + 1) * CALLS_PER_STEP} receipts: ${ms.toFixed(2)} ms, ${(ms / plain).toFixed(1)} times one update of its row`,
  )
}
await runtime.close()
store.close()
rmSync(userDataFolder, { recursive: true })

/** As a streamed piece changes it. */
function touched() {
  state.messages.at(-1)!.text += ' word'
  return state
}

/**
 * Gives the mean of 50 runs, not the median. The work has to be synchronous, since a promise would
 * not be awaited.
 */
function timed(work: () => unknown): number {
  const start = performance.now()
  for (let round = 0; round < ROUNDS; round++) work()
  return (performance.now() - start) / ROUNDS
}
