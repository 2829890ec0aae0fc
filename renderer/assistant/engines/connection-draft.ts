/*
 * Converts between a stored agent configuration and the draft that the form edits, in which the
 * arguments are one text with a line for each. startConnectionDraft goes from configuration to
 * draft and toConfiguration goes back, checking completeness. Error codes are turned into the
 * words that the form's translation keys end in.
 */
import { AGENT_PRESETS, type AgentConfiguration, type AgentId } from '#schema/records/assistant-engines'
import type { Translate } from '../../foundation/texts/i18n'
import { readAgentCode } from '../agent-runtime'

export interface ConnectionDraft {
  id: AgentId
  name: string
  command: string
  /** One argument a line. */
  argumentsText: string
}

const MAX_ARGUMENTS = 32

/**
 * The values are the last part of translation keys, so a new word needs a text as well.
 */
const ERROR_WORDS = {
  AGENT_CONFIG_BUSY: 'busy',
  AGENT_NOT_INSTALLED: 'missing',
  AGENT_WINDOWS_LAUNCHER_UNSUPPORTED: 'launcher',
  AGENT_TIMEOUT: 'timeout',
  AGENT_PROTOCOL_UNSUPPORTED: 'incompatible',
  AGENT_AUTH_REQUIRED: 'auth',
} as const

export function connectionErrorWord(failure: unknown) {
  const code = readAgentCode(failure)
  // A code that isn't listed gives 'failed'.
  return Object.entries(ERROR_WORDS).find(([known]) => known === code)?.[1] ?? 'failed'
}

/** From what is saved under that id, else from its preset, else a new agent of the user's own. */
export function startConnectionDraft(template: string, saved: readonly AgentConfiguration[], t: Translate): ConnectionDraft {
  const presets = AGENT_PRESETS.map((preset) => ({ ...preset, name: t(`assistantRuntime.${preset.id}`) }))
  // Saved entries come first, so a changed preset opens with the user's values.
  const source = [...saved, ...presets].find(({ id }) => id === template)
  if (!source) return { id: `custom:${crypto.randomUUID()}`, name: '', command: '', argumentsText: '' }
  return { id: source.id, name: source.name, command: source.command, argumentsText: source.args.join('\n') }
}

/** Undefined while the draft is incomplete. */
export function toConfiguration({ id, name, command, argumentsText }: ConnectionDraft): AgentConfiguration | undefined {
  // Lines are not trimmed, only empty ones dropped: '--mode', an empty line and 'fast' give two
  // arguments.
  const configuration = { id, name: name.trim(), command: command.trim(), args: argumentsText.split(/\r?\n/).filter((line) => line !== '') }
  return configuration.name && configuration.command && configuration.args.length <= MAX_ARGUMENTS ? configuration : undefined
}
