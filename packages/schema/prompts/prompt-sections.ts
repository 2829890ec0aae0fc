export type PromptSectionRole = 'content' | 'layout' | 'style' | 'contract' | 'reference' | 'negative' | 'runtime'

/** A named piece of a prompt. A blank text means that the prompt goes without it. */
export interface PromptSection {
  /** Told to users when the section didn't fit. */
  id: string
  role: PromptSectionRole
  /** The prompt fails rather than go without it. */
  required: boolean
  text: string
}

export interface PromptSectionOptions {
  /** UTF-16 code units, as generators count; may be infinite. */
  maxLength: number
  /** A line break when absent. */
  separator?: string
  requiredOverflowMessage?: string
}

export interface SerializedPrompt {
  prompt: string
  /** Optional sections that found no room. */
  droppedSectionIds: string[]
  /** The optional section that was cut. */
  compactedSectionIds: string[]
}

const BOUNDARY_MARKS = [', ', '，', '; ', '；', '. ', '\n']
/** A shorter piece would only confuse the generator. */
const MIN_ROOM = 80
const MIN_BOUNDARY = 40

export function promptSection(id: string, role: PromptSectionRole, required: boolean, text: string): PromptSection {
  return { id, role, required, text }
}

/**
 * The required sections, then the optional ones for as long as there is room. Optional sections stand in the order of
 * their worth, so after the first that doesn't fit whole none follows, not even one that would fit.
 */
export function serializePromptSections(sections: readonly PromptSection[], options: PromptSectionOptions): SerializedPrompt {
  const { maxLength, separator = '\n' } = options
  const present = sections.map((section) => ({ ...section, text: section.text.trim() })).filter(({ text }) => text !== '')
  let prompt = present
    .filter(({ required }) => required)
    .map(({ text }) => text)
    .join(separator)
  if (prompt.length > maxLength) {
    throw new Error(options.requiredOverflowMessage ?? `Required prompt sections exceed the ${maxLength}-character model limit.`)
  }

  const droppedSectionIds: string[] = []
  const compactedSectionIds: string[] = []
  let full = false
  for (const { id, text } of present.filter(({ required }) => !required)) {
    const joint = prompt === '' ? '' : separator
    const room = maxLength - prompt.length - joint.length
    const fitting = full ? '' : text.length <= room ? text : fitPromptSectionToBoundary(text, room)
    if (fitting !== '') prompt += joint + fitting
    if (fitting === text) continue
    full = true
    const cutIds = fitting === '' ? droppedSectionIds : compactedSectionIds
    cutIds.push(id)
  }
  return { prompt, droppedSectionIds, compactedSectionIds }
}

/** The beginning of the text up to the last clause that fits; empty when too little would be left. */
function fitPromptSectionToBoundary(text: string, maxLength: number): string {
  if (maxLength < MIN_ROOM) return ''
  const candidate = text.slice(0, maxLength)
  const boundary = Math.max(...BOUNDARY_MARKS.map((mark) => candidate.lastIndexOf(mark)))
  return boundary >= MIN_BOUNDARY ? candidate.slice(0, boundary).trim() : ''
}
