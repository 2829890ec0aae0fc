import { AjvJsonSchemaValidator } from '@modelcontextprotocol/client/validators/ajv'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import type { AssistantOperationReceipt } from '#schema/records/assistant-conversation'
import { TOOL_CALL_LIMIT_MS } from '#schema/records/production-tools'
import { loadToolServer, type ProductionServices } from '../../production-tools'
import { assertProject, hasFilm } from '../conversation/project-access'
import type { AssistantToolSet, PermissionQuestion, ToolDefinition } from '../engine-contract'
import type { StudioHarness } from '../harness/studio-harness'
import { CheckedCalls } from './checked-calls'
import { createConversationServer } from './conversation-tools'
import { guardServices } from './guarded-services'
import { ModelStep } from './model-step'
import { StudioToolDiscovery } from './tool-discovery'
import { ASSISTANT_READ_TOOLS } from './tool-kinds'
import { refusal } from './tool-results'

interface Deps {
  services: ProductionServices
  harness: StudioHarness
  signal: AbortSignal
  /** Throws when the conversation may not act now. */
  authorize(): void
  requestPermission(question: PermissionQuestion): Promise<boolean>
  record(receipt: AssistantOperationReceipt): void
}

/** The tools of one connection to an engine, over a tool server of its own. */
export async function createAssistantTools(deps: Deps): Promise<AssistantToolSet> {
  const { harness, signal } = deps
  const { projectId, editable } = harness.state
  const store = deps.services.localStore
  const { userId: actor } = store.getAccessContext()
  const checkAccess = () => assertProject(store, projectId, actor)
  const assertMayCall = () => {
    signal.throwIfAborted()
    checkAccess()
    deps.authorize()
  }

  const services = guardServices(deps.services, harness, checkAccess)
  const server = await createConversationServer({ services, harness, checkAccess, discovery: () => discovery })
  const { connectInProcess, findArgumentMistake } = await loadToolServer()
  const client = await connectInProcess(server, 'tovan-assistant')
  const { tools: listed } = await client.listTools()
  const definitions = listed.filter(({ name }) => editable || ASSISTANT_READ_TOOLS.has(name))
  const discovery: StudioToolDiscovery = new StudioToolDiscovery(definitions, {
    hasFilm: () => hasFilm(store, projectId),
    hasInputs: () => harness.state.messages.some(({ input }) => input !== undefined),
  })

  const callTool = (name: string, args: JsonRecord) => client.callTool({ name, arguments: args }, { timeout: TOOL_CALL_LIMIT_MS })
  harness.setPreview(callTool)
  const calls = new CheckedCalls({ ...deps, discovery, callTool, checkAccess, assertMayCall })
  const readArguments = argumentReader(definitions)
  const whenAllowed =
    <Args extends unknown[], Result>(read: (...args: Args) => Promise<Result>) =>
    async (...args: Args) => {
      assertMayCall()
      return read(...args)
    }
  const resources = {
    listResources: whenAllowed(client.listResources.bind(client)),
    listResourceTemplates: whenAllowed(client.listResourceTemplates.bind(client)),
    readResource: whenAllowed(client.readResource.bind(client)),
  }

  const running = new Set<Promise<unknown>>()
  return {
    harness,
    discovery,
    definitions,
    resources,
    async call(name, given, step = new ModelStep()) {
      signal.throwIfAborted()
      checkAccess()
      const turn = step.add(name)
      // A tool that wasn't described runs, too. If the call is wrong, the next step shows how it should be.
      discovery.activate([name])
      const args = readArguments(name, given)
      // Here it costs nothing. Once a call is charged, its error could mean that something was ordered.
      const mistake = findArgumentMistake(name, args)
      if (mistake) return refusal(mistake)
      const call = calls.call(name, args, turn)
      running.add(call)
      return call.finally(() => running.delete(call))
    },
    async close() {
      const closeBoth = () => Promise.allSettled([client.close(), server.close()])
      // Closing would cut off the answer of a tool that is still at work, and its receipt would stay unknown for good.
      if (running.size > 0) void Promise.allSettled(running).then(closeBoth)
      else await closeBoth()
    },
  }
}

/** A tool's schema is compiled at its first call: a conversation uses few of them. */
function argumentReader(definitions: readonly ToolDefinition[]): (name: string, args: unknown) => JsonRecord {
  const compiler = new AjvJsonSchemaValidator()
  const validators = new Map<string, ReturnType<typeof compiler.getValidator>>()
  return (name, args) => {
    const tool = definitions.find((candidate) => candidate.name === name)
    if (!tool) throw new Error('AGENT_TOOL_DENIED')
    const validate = validators.get(name) ?? compiler.getValidator(tool.inputSchema as JsonRecord)
    validators.set(name, validate)
    const { valid, errorMessage } = validate(args)
    if (!valid || !isRecord(args)) throw new Error('AGENT_TOOL_INPUT_INVALID', { cause: errorMessage })
    return args
  }
}
