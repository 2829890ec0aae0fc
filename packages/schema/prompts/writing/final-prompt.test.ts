import { expect, test } from 'vitest'
import type { GeneratedScriptMentionRef, GeneratedScriptShot } from '../../production/generated-script'
import { getGeneratedScriptShotMentionRefs } from './final-prompt'

const ref = (id: string): GeneratedScriptMentionRef => ({ id, label: id, source: 'script_asset' })
const written = { finalPrompt: 'x', mentionRefs: [ref('own')], finalPromptMentionRefs: [ref('final'), ref('own')] }

const cases: { name: string; shot: Partial<GeneratedScriptShot>; ids: string[] }[] = [
  { name: 'an optimised prompt adds its mentions', shot: { finalPromptSource: 'optimized' }, ids: ['own', 'final'] },
  { name: "a user's prompt decides alone", shot: { finalPromptSource: 'user' }, ids: ['final', 'own'] },
  { name: 'a user may mention nothing', shot: { finalPromptSource: 'user', finalPromptMentionRefs: [] }, ids: [] },
  { name: 'a stale prompt no longer counts', shot: { finalPromptSource: 'user', finalPromptStatus: 'stale' }, ids: ['own'] },
  { name: 'a composed prompt never counts', shot: { finalPromptSource: 'generated' }, ids: ['own'] },
  { name: 'a prompt of unknown origin counts with its mentions', shot: {}, ids: ['final', 'own'] },
  { name: 'a prompt of unknown origin without mentions does not count', shot: { finalPromptMentionRefs: [] }, ids: ['own'] },
  { name: 'a blank prompt does not count', shot: { finalPromptSource: 'user', finalPrompt: ' ' }, ids: ['own'] },
]
for (const { name, shot, ids } of cases) {
  test(name, () => {
    expect(getGeneratedScriptShotMentionRefs({ ...written, ...shot } as GeneratedScriptShot).map(({ id }) => id)).toEqual(ids)
  })
}
