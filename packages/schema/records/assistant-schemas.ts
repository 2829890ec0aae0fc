// Apart from the records that they check, so that the page loads the schema library only with the assistant.
import { z } from 'zod'
import { ASSISTANT_BUDGET_RANGES, type AssistantBudget, type AssistantGoal, MAX_REPAIR_PASSES } from './assistant-budget'
import { AGENT_PRESETS, type AgentConfiguration, type AgentId, isCustomAgentId } from './assistant-engines'
import {
  ASSISTANT_DIRECTOR_STYLES,
  ASSISTANT_SKILL_MODULES,
  ASSISTANT_STYLE_INTENSITIES,
  type AssistantSkillSelection,
  DEFAULT_ASSISTANT_SKILLS,
} from './assistant-skills'

/**
 * Both bounds are inclusive and come from the shared table. Whole numbers are not demanded here,
 * so each caller adds that itself and the credits go without.
 */
const amount = (name: keyof AssistantBudget) => z.number().min(ASSISTANT_BUDGET_RANGES[name].min).max(ASSISTANT_BUDGET_RANGES[name].max)

export const assistantBudgetSchema = z.strictObject({
  textCalls: amount('textCalls').int(),
  totalTokens: amount('totalTokens').int(),
  mediaGenerations: amount('mediaGenerations').int(),
  concurrentGenerations: amount('concurrentGenerations').int(),
  minutes: amount('minutes').int(),
  cloudCredits: amount('cloudCredits').optional(),
}) satisfies z.ZodType<AssistantBudget>

/**
 * Zero repair passes are valid in either mode; the schema doesn't tie the number to "repair".
 */
export const assistantGoalSchema = z.strictObject({
  mode: z.enum(['follow', 'repair']),
  maxRepairPasses: z.int().min(0).max(MAX_REPAIR_PASSES),
  preserveDialogue: z.boolean(),
}) satisfies z.ZodType<AssistantGoal>

/**
 * The maximum counts entries, not distinct modules, so repeats pass here and are removed by
 * normalizeAssistantSkills.
 */
export const assistantSkillSchema = z.strictObject({
  modules: z.array(z.enum(ASSISTANT_SKILL_MODULES)).max(ASSISTANT_SKILL_MODULES.length),
  style: z.enum(ASSISTANT_DIRECTOR_STYLES).optional(),
  intensity: z.enum(ASSISTANT_STYLE_INTENSITIES),
}) satisfies z.ZodType<AssistantSkillSelection>

/** Two selections that mean the same come out equal. */
export function normalizeAssistantSkills(value: unknown = DEFAULT_ASSISTANT_SKILLS): AssistantSkillSelection {
  // The default stands in for undefined only; null fails the schema and ends in the error below.
  const { data } = assistantSkillSchema.safeParse(value)
  if (!data) throw new Error('AGENT_SKILL_INVALID')
  // Filtering the full list, not the input, fixes the order and drops repeats: repair-shot,
  // whole-film, repair-shot becomes whole-film, repair-shot.
  const modules = ASSISTANT_SKILL_MODULES.filter((id) => data.modules.includes(id))
  // Intensity counts only along with a style. Without one it is reset, so "expressive" alone
  // equals "balanced" alone.
  return data.style ? { modules, style: data.style, intensity: data.intensity } : { modules, intensity: 'balanced' }
}

const commandLinePart = z
  .string()
  .max(4096)
  .refine((text) => !/[\r\n]/.test(text) && !text.includes('\0'), 'Must be one line.')

/**
 * An id needs a preset or the custom form, so "builtin" is refused although it is an AgentId. The
 * command is trimmed before the one-line check, so a line break at its end is dropped, not
 * refused; arguments are checked as they stand.
 */
export const agentConfigurationSchema = z.strictObject({
  id: z.custom<AgentId>(
    (id) => isCustomAgentId(id) || AGENT_PRESETS.some((preset) => preset.id === id),
    'Not an agent that can be configured.',
  ),
  name: z
    .string()
    .trim()
    .min(1)
    .max(80)
    .refine((name) => name.split('').every((character) => character >= ' '), 'Must not hold control characters.'),
  command: z.string().trim().min(1).pipe(commandLinePart),
  args: z.array(commandLinePart).max(32),
}) satisfies z.ZodType<AgentConfiguration>
