import { createGoogleGenerativeAI } from '@ai-sdk/google'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import { wrapLanguageModel } from 'ai'
import type { TextProviderConfig } from '#schema/generation/provider-configs'
import { buildTextOpenAIChatUrl, geminiBaseUrl, normalizeGeminiModel } from '#schema/generation/text-model-addresses'
import type { JsonRecord } from '#schema/record-reading'
import { textTokenLimitParam } from '../../../text-models'
import type { AgentSession, AssistantToolSet } from '../../engine-contract'
import { fittingFetch } from './fitting-fetch'
import { connectTextAgent, type LoadedModel, type TextAgentOptions } from './text-agent'
import { thoughtsInText } from './thoughts-in-text'
import { simplifyToolSchema } from './tool-schemas'
import { withTools } from './with-tools'

interface TextKeys {
  getTextProviderConfig(): Promise<TextProviderConfig>
}

/**
 * The providers' output limits are so high that an estimated window would leave less room than the instructions and one
 * document take. The large providers' models all hold this much; a server of the user's own may be far smaller.
 */
const ASSUMED_INPUT_TOKENS = { hosted: 160_000, custom: 55_296 }

/** The built-in engine on the user's own text model. */
export async function connectBuiltin(
  keys: TextKeys,
  tools: AssistantToolSet,
  options: TextAgentOptions,
  send: typeof fetch,
): Promise<AgentSession> {
  return connectTextAgent(tools, options, async () => {
    const config = await keys.getTextProviderConfig().catch(() => Promise.reject(new Error('AGENT_MODEL_CONFIGURATION_REQUIRED')))
    const assumedInputTokens = ASSUMED_INPUT_TOKENS[config.provider === 'custom' ? 'custom' : 'hosted']
    return {
      model: createModel(config, send),
      maxOutputTokens: config.maxOutputTokens,
      assumedInputTokens,
      contextWindow: config.contextWindow,
    }
  })
}

/** They refuse tools on chat completions unless they may not think, also when nothing is said about it. */
const THINKS_WITHOUT_TOOLS = /^gpt-5\.(?:[6-9]|\d\d)/

function createModel(config: TextProviderConfig, send: typeof globalThis.fetch): LoadedModel['model'] {
  const { provider, apiKey, apiMode, textModel } = config
  const fetch = fittingFetch(send)
  if (provider === 'gemini' && apiMode === 'native') {
    return withSimpleTools(createGoogleGenerativeAI({ apiKey, fetch, baseURL: geminiBaseUrl(config) })(normalizeGeminiModel(textModel)))
  }
  const service = createOpenAICompatible({
    // The library sends Gemini's thought signatures back only when it has received them under this name.
    name: provider === 'gemini' || provider === 'custom' ? 'google' : provider,
    apiKey,
    fetch,
    baseURL: buildTextOpenAIChatUrl(config).replace(/\/chat\/completions$/, ''),
    // Without the count every step would keep its whole reservation.
    includeUsage: true,
    transformRequestBody: ({ max_tokens: limit, ...body }) => ({
      ...body,
      ...textTokenLimitParam(config, Number(limit)),
      ...(body.tools !== undefined && provider === 'openai' && THINKS_WITHOUT_TOOLS.test(textModel) && { reasoning_effort: 'none' }),
    }),
  })
  const model = wrapLanguageModel({ model: service(textModel), middleware: thoughtsInText })
  return /gemini/i.test(textModel) ? withSimpleTools(model) : model
}

function withSimpleTools(model: LoadedModel['model']): LoadedModel['model'] {
  return withTools(model, (tools) => tools.map((tool) => ({ ...tool, inputSchema: simplifyToolSchema(tool.inputSchema as JsonRecord) })))
}
