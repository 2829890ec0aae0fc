/** What kind of being a character is. */
export const CHARACTER_SUBJECT_FORMS = ['human', 'animal', 'humanoid', 'creature', 'robot', 'unknown'] as const

export type CharacterSubjectForm = (typeof CHARACTER_SUBJECT_FORMS)[number]
