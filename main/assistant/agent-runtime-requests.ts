import { basename } from 'node:path'
import { z } from 'zod'
import { type AgentId, isAgentId } from '#schema/records/assistant-engines'
import type { AssistantImportFile } from '#schema/records/assistant-inputs'
import {
  ASSISTANT_ATTACHMENT_LIMIT,
  ASSISTANT_FILE_MAX_BYTES,
  ASSISTANT_INPUT_EXTENSIONS,
  ASSISTANT_INPUT_MAX_CHARS,
  ASSISTANT_MENTION_LIMIT,
  ASSISTANT_MESSAGE_MAX_CHARS,
} from '#schema/records/assistant-limits'
import { ASSISTANT_SELECTION_LIMIT } from '#schema/records/assistant-request-context'
import {
  agentConfigurationSchema,
  assistantBudgetSchema,
  assistantGoalSchema,
  assistantSkillSchema,
} from '#schema/records/assistant-schemas'
import { answer, type Handlers, isGivenFile, type ScriptBridge, type Sender } from '../platform/bridge'
import type { Dialogs } from '../platform/dialogs'
import type { DesktopAgentRuntime } from './desktop-agent-runtime'

type OpenDialogs = Pick<Dialogs, 'showOpenDialog'>

const identifier = z.string().min(1).max(200)
const hash = z.string().regex(/^[0-9a-f]{64}$/)
const agentId = z.custom<AgentId>(isAgentId, 'Not an engine.')
const range = z.strictObject({ start: z.number().min(0).optional(), end: z.number().positive().optional() })

const turnInputSchema = z.strictObject({
  projectId: identifier,
  engine: agentId,
  editable: z.boolean(),
  source: z.enum(['local_byok', 'cloud']).optional(),
  cloudModelId: identifier.optional(),
  pricingVersion: identifier.optional(),
  skills: assistantSkillSchema.optional(),
  prompt: z.string().trim().min(1).max(ASSISTANT_INPUT_MAX_CHARS),
  selection: z
    .array(z.strictObject({ windowId: identifier, contentHash: hash }))
    .max(ASSISTANT_SELECTION_LIMIT)
    .optional(),
  retryMessageId: identifier.optional(),
  budget: assistantBudgetSchema.optional(),
  goal: assistantGoalSchema.optional(),
  attachments: z
    .array(z.strictObject({ id: identifier, range: range.optional() }))
    .max(ASSISTANT_ATTACHMENT_LIMIT)
    .optional(),
  mentions: z
    .array(z.strictObject({ id: identifier, revision: hash }))
    .max(ASSISTANT_MENTION_LIMIT)
    .optional(),
})

const recoverySchema = z.object({
  projectId: identifier,
  engine: agentId,
  editable: z.boolean(),
  status: z.enum(['ready', 'running', 'stopped', 'failed']),
  messages: z.array(
    z.strictObject({ id: identifier, role: z.enum(['user', 'assistant']), text: z.string().max(ASSISTANT_MESSAGE_MAX_CHARS) }),
  ),
})

const name = z.string().min(1).max(240)
const bytes = z.custom<Uint8Array>(
  (value) => value instanceof Uint8Array && value.length <= ASSISTANT_FILE_MAX_BYTES,
  'Too large, or no bytes.',
)
const importFilesSchema = z
  .array(z.union([z.strictObject({ name, path: z.string().max(32_768) }), z.strictObject({ name, bytes })]))
  .max(ASSISTANT_ATTACHMENT_LIMIT)

export function registerAgentRuntimeIpc(bridge: Pick<ScriptBridge, 'handle'>, runtime: DesktopAgentRuntime, dialogs: OpenDialogs): void {
  const handlers: Required<Handlers<'agentRuntime'>> = {
    access: answer(read(z.boolean().optional()), (force) => runtime.access(force)),
    mentions: answer(read(identifier), (projectId) => runtime.mentions(projectId)),
    importFiles: answer(read(identifier, importFilesSchema.optional()), async (projectId, given, sender) => {
      const files = given ? requireGiven(given, sender) : await chooseFiles(dialogs, sender)
      return files.length > 0 ? runtime.importFiles(projectId, files) : []
    }),
    discover: () => runtime.discover(),
    configurations: () => runtime.configurations(),
    saveConfiguration: answer(read(agentConfigurationSchema), (configuration) => runtime.saveConfiguration(configuration)),
    removeConfiguration: answer(read(agentId), (id) => runtime.removeConfiguration(id)),
    probe: answer(read(agentConfigurationSchema), (configuration) => runtime.probe(configuration)),
    chooseExecutable: async ({ window }) => (await dialogs.showOpenDialog({ pick: 'file', showHidden: true }, window))[0] ?? null,
    skills: () => runtime.skills(),
    state: answer(read(identifier), (projectId) => runtime.state(projectId)),
    send: answer(read(turnInputSchema), (input) => runtime.sendAuthorized(input)),
    stop: answer(read(identifier), (projectId) => runtime.stop(projectId)),
    reset: answer(read(identifier), (projectId) => runtime.reset(projectId)),
    history: answer(read(identifier, z.int().min(0).max(1_000_000).optional()), (projectId, offset) => runtime.history(projectId, offset)),
    restore: answer(read(identifier, identifier), (projectId, conversationId) => runtime.restore(projectId, conversationId)),
    recover: answer(read(recoverySchema, identifier), (snapshot, scopeKey) => runtime.recover(snapshot, scopeKey)),
    permission: answer(read(identifier, identifier, z.boolean()), (projectId, id, allow) => runtime.permission(projectId, id, allow)),
  }
  bridge.handle('agentRuntime', handlers, 'AGENT_UNTRUSTED_SENDER')
}

/** One schema for each argument. */
function read<Schemas extends z.ZodType[]>(...schemas: Schemas) {
  return (...args: unknown[]) =>
    schemas.map((schema, index) => schema.parse(args[index])) as { [Index in keyof Schemas]: z.output<Schemas[Index]> }
}

async function chooseFiles(dialogs: OpenDialogs, { window }: Sender): Promise<AssistantImportFile[]> {
  const filters = [{ name: { en: 'Studio inputs', zh: '可用的文件', ja: '使えるファイル' }, extensions: ASSISTANT_INPUT_EXTENSIONS }]
  const paths = await dialogs.showOpenDialog({ pick: 'files', filters }, window)
  if (paths.length > ASSISTANT_ATTACHMENT_LIMIT) throw new Error('AGENT_INPUT_TOO_LARGE')
  return importFilesSchema.parse(paths.map((path) => ({ path, name: basename(path) })))
}

/** A page can name any path. It may only have the files that the user gave it. */
function requireGiven(files: AssistantImportFile[], { window }: Sender): AssistantImportFile[] {
  if (files.some(({ path }) => path !== undefined && !isGivenFile(window, path))) throw new Error('AGENT_INPUT_UNAVAILABLE')
  return files
}
