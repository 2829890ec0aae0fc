import type { JsonRecord } from '#schema/record-reading'
import type {
  SkillAbScore,
  SkillAbTest,
  SkillAbTestClosure,
  SkillAbTestInput,
  SkillPackage,
  SkillPackageInput,
  SkillRun,
  SkillRunInput,
  SkillRunOutcome,
  SkillRunUpdate,
} from '#schema/records/skill-run'
import type { SkillRuntimeRepository } from '../../db'
import type { StoreCore } from '../store-core'

/** Through these an outside agent makes its work on a project observable. A run belongs to the workspace of its project. */
export class SkillRuns {
  readonly #core: StoreCore
  readonly #skills: SkillRuntimeRepository

  constructor(core: StoreCore) {
    this.#core = core
    this.#skills = core.repositories.skillRuntime
  }

  registerSkillPackage(input: SkillPackageInput): SkillPackage {
    return this.#core.write(() => this.#skills.registerPackage(input), 'none')
  }

  listSkillPackages(): SkillPackage[] {
    return this.#skills.listPackages()
  }

  startSkillRun(input: SkillRunInput): SkillRun {
    return this.#change(() => this.#skills.startRun(input, this.#core.requireProject(input.projectId).workspaceId))
  }

  getSkillRun(runId: string): SkillRun | null {
    return this.#skills.getRun(runId)
  }

  listSkillRuns(filter?: { projectId?: string; skillId?: string; limit?: number }): SkillRun[] {
    return this.#skills.listRuns(filter)
  }

  updateSkillRun(runId: string, update: SkillRunUpdate): SkillRun {
    return this.#change(() => this.#skills.updateRun(runId, update))
  }

  finishSkillRun(runId: string, end: { status: SkillRunOutcome; output?: JsonRecord }): SkillRun {
    return this.#change(() => this.#skills.finishRun(runId, end))
  }

  createSkillAbTest(input: SkillAbTestInput): SkillAbTest {
    return this.#change(() => this.#skills.createAbTest(input, this.#core.requireProject(input.projectId).workspaceId))
  }

  getSkillAbTest(testId: string): SkillAbTest | null {
    return this.#skills.getAbTest(testId)
  }

  scoreSkillAbVariant(testId: string, scored: Pick<SkillAbScore, 'variant' | 'metricScores' | 'evidence'>): SkillAbTest {
    return this.#change(() => this.#skills.scoreAbVariant(testId, scored))
  }

  finishSkillAbTest(testId: string, closure: { status: SkillAbTestClosure; reason: string }): SkillAbTest {
    return this.#change(() => this.#skills.finishAbTest(testId, closure))
  }

  /** A run that works on a shot must be under way, for the shot's own project and episode. */
  assertSkillRunMatchesShot(runId: string, projectId: string, episodeId: string): SkillRun {
    const run = this.#skills.requireRunningRun(runId)
    if (run.projectId !== projectId) throw new Error(`Skill run ${runId} does not belong to the Shot project.`)
    if (run.episodeId && run.episodeId !== episodeId) throw new Error(`Skill run ${runId} does not belong to Episode ${episodeId}.`)
    return run
  }

  #change<Record extends { id: string; projectId: string }>(write: () => Record): Record {
    return this.#core.write(() => {
      const record = write()
      this.#core.emitChange('skills', { projectId: record.projectId, entityId: record.id })
      return record
    }, 'none')
  }
}
