import type { AssistantOperation } from '#schema/records/assistant-journal'
import type { AssistantJournal } from '../../db'
import type { LocalStore } from '../../store'
import { operationReferences } from '../tools/tool-results'

const MUTATIONS_BY_PART = {
  worlds: [
    ...([
      'createWorld',
      'updateWorld',
      'createCharacter',
      'updateCharacter',
      'createScene',
      'updateScene',
      'createProp',
      'updateProp',
    ] as const),
    ...(['attachCharacterAsset', 'attachSceneAsset', 'attachPropAsset', 'attachWorldSharedAsset'] as const),
  ],
  generatedWorldAssets: ['materializeGeneratedWorldAsset'],
  worldImageHistory: ['activateWorldAssetImageVersion'],
  worldArchive: ['archiveWorld', 'restoreArchivedWorld'],
  worldAssetDeletion: ['deleteWorldAssets', 'undoWorldAssetDeletion'],
  production: ['upsertEpisode', 'updateShot', 'exchangeShots'],
  shotCreative: ['recordShotTakeReview', 'createShotModulePlan', 'composeShotContract'],
  canvas: ['saveCanvasDocument', 'saveCanvasDocumentIfRevision'],
  mediaVersions: ['commitCanvasMediaVersion', 'upsertCanvasMediaVersion', 'activateCanvasMediaVersion'],
  projects: ['createProject', 'setProjectActiveWorldId'],
  settings: ['setActiveProjectId'],
  skills: [
    'registerSkillPackage',
    'createSkillAbTest',
    'finishSkillAbTest',
    'scoreSkillAbVariant',
    'startSkillRun',
    'updateSkillRun',
    'finishSkillRun',
  ],
} satisfies { [Part in keyof LocalStore]?: (keyof LocalStore[Part])[] }

/** The methods of the store whose calls inside an operation are journaled. */
export const localMutations: ReadonlySet<string> = new Set(Object.values(MUTATIONS_BY_PART).flat())

const LONGEST_ANSWER = 12_000

/** Notes a change in the transaction that makes it. Until the tool has answered, the change is all that is known of its operation. */
export function journalMutation(journal: AssistantJournal, operation: AssistantOperation, method: string, answer: unknown): void {
  if (answer instanceof Promise) throw new Error('AGENT_ASYNC_TRANSACTION_UNSUPPORTED')
  const evidenceId = journal.put({ method, value: abridge(answer) })
  journal.append('domain.committed', { operationId: operation.id, method, evidenceId })
  if (operation.status === 'returned' || operation.status === 'failed') return
  operation.resultId = evidenceId
  journal.update(operation)
}

/** The store answers many a change with the whole canvas or world, and a running video saves its node at every poll. */
function abridge(answer: unknown): unknown {
  const json = JSON.stringify(answer ?? null, (key, item) => (key === 'document' ? undefined : item))
  const value: unknown = JSON.parse(json)
  return json.length <= LONGEST_ANSWER ? value : { abridged: true, references: operationReferences(value) }
}
