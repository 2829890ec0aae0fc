/** What a script goes through on its way to the film. */
export const SCRIPT_STEPS = ['script', 'assets', 'prompts', 'video'] as const
export type ScriptStep = (typeof SCRIPT_STEPS)[number]
