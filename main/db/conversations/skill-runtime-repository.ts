/*
 * Stores skill packages, runs of those packages, and A/B tests that pair a run with the skill and
 * a baseline run. A run or a test is opened in an accessible workspace and read back through a
 * query limited to such workspaces; packages belong to no workspace. Changes first fetch the
 * record through a `require` method, which checks access and status, then write by id and return
 * the row as read again. A run ends before it is scored, and a test ends with its second score or
 * with `finishAbTest`. The rules for lists, gates and scores come from the imported functions, and
 * this class supplies the stored state and the time.
 */
import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { clamp, toTexts } from '#schema/record-reading'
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
import type { JsonRecord } from '#schema/record-reading'
import { calculateWeightedScore, validateMetrics } from './skill-ab-scoring'
import { type SkillAbTestRow, type SkillPackageRow, type SkillRunRow, toSkillAbTest, toSkillPackage, toSkillRun } from './skill-rows'
import { applySkillRunUpdate, assertSkillRunCanFinish, declareRequiredGates } from './skill-run-changes'
import { timestamp } from '../timestamp'
import { ACCESSIBLE_WORKSPACES, type AccessibleWorkspaceIds, WorkspaceScope } from '../workspace-scope'

/** What outside agents report of their work: the skill packages they use, their runs, and tests of a skill against none. */
export class SkillRuntimeRepository {
  readonly #db: Database
  /**
   * Supplies the accessible workspace ids to the queries that name `ACCESSIBLE_WORKSPACES`.
   */
  readonly #scope: WorkspaceScope

  constructor(db: Database, accessibleWorkspaceIds: AccessibleWorkspaceIds) {
    this.#db = db
    this.#scope = new WorkspaceScope(accessibleWorkspaceIds)
  }

  /**
   * Id and version together identify a package, so a new version stands beside the old one.
   * Registering the same pair again replaces everything but `installed_at`. A missing `enabled`
   * counts as true and turns a disabled package on again.
   */
  registerPackage({ manifest, source, enabled }: SkillPackageInput): SkillPackage {
    this.#db
      .prepare(
        `INSERT INTO local_skill_packages (id, version, manifest_json, source, enabled, installed_at, updated_at)
        VALUES (@id, @version, @manifest, @source, @enabled, @time, @time)
        ON CONFLICT (id, version) DO UPDATE SET manifest_json = excluded.manifest_json, source = excluded.source,
          enabled = excluded.enabled, updated_at = excluded.updated_at`,
      )
      .run({
        id: manifest.id,
        version: manifest.version,
        manifest: JSON.stringify(manifest),
        source: source ?? null,
        enabled: enabled === false ? 0 : 1,
        time: timestamp(),
      })
    return this.requirePackage(manifest.id, manifest.version)
  }

  /**
   * A disabled package is returned too; whoever needs an enabled one has to check, as `startRun`
   * does.
   */
  requirePackage(id: string, version: string): SkillPackage {
    const row = this.#db
      .prepare<[string, string], SkillPackageRow>('SELECT * FROM local_skill_packages WHERE id = ? AND version = ?')
      .get(id, version)
    if (!row) throw new Error(`Skill package ${id}@${version} is not registered.`)
    return toSkillPackage(row)
  }

  listPackages(): SkillPackage[] {
    return this.#db
      .prepare<[], SkillPackageRow>('SELECT * FROM local_skill_packages ORDER BY installed_at DESC, id')
      .all()
      .map(toSkillPackage)
  }

  /**
   * All checks come before the insert, so a refused start leaves no row.
   */
  startRun(input: SkillRunInput, workspaceId: string): SkillRun {
    this.#scope.requireAccessible(workspaceId)
    const { skillId, skillVersion } = input
    if (!this.requirePackage(skillId, skillVersion).enabled) {
      throw new Error(`Skill package ${skillId}@${skillVersion} is disabled.`)
    }
    // Called for its error alone: the test must exist in an accessible workspace.
    if (input.abTestId) this.requireAbTest(input.abTestId)
    const id = newSkillRunId()
    this.#insertRun(id, input, workspaceId, timestamp())
    return this.requireRun(id)
  }

  /**
   * Null stands for a run that does not exist as well as for one in a workspace out of reach;
   * callers can't tell them apart.
   */
  getRun(runId: string): SkillRun | null {
    const row = this.#scope.get(
      this.#db.prepare<unknown[], SkillRunRow>(
        `SELECT * FROM local_skill_runs WHERE id = @runId AND workspace_id IN ${ACCESSIBLE_WORKSPACES}`,
      ),
      { runId },
    )
    return row ? toSkillRun(row) : null
  }

  requireRun(runId: string): SkillRun {
    const run = this.getRun(runId)
    if (!run) throw new Error(`Skill run ${runId} was not found.`)
    return run
  }

  /**
   * The gate for every change to a run: one that has ended accepts neither updates nor a second
   * ending.
   */
  requireRunningRun(runId: string): SkillRun {
    const run = this.requireRun(runId)
    if (run.status !== 'running') throw new Error(`Skill run ${runId} is already ${run.status}.`)
    return run
  }

  /**
   * A null filter matches all rows. The limit is 50 by default and held between 1 and 200, so 1000
   * gives at most 200 runs. `rowid` puts the later of two runs with the same time first.
   */
  listRuns(filter: { projectId?: string; skillId?: string; limit?: number } = {}): SkillRun[] {
    return this.#scope
      .all(
        this.#db.prepare<unknown[], SkillRunRow>(
          `SELECT * FROM local_skill_runs
          WHERE workspace_id IN ${ACCESSIBLE_WORKSPACES}
            AND (@projectId IS NULL OR project_id = @projectId) AND (@skillId IS NULL OR skill_id = @skillId)
          ORDER BY created_at DESC, rowid DESC LIMIT CAST(@limit AS INTEGER)`,
        ),
        { projectId: filter.projectId ?? null, skillId: filter.skillId ?? null, limit: clamp(filter.limit ?? 50, 1, 200) },
      )
      .map(toSkillRun)
  }

  /**
   * Reads the run, adds the report in memory and writes all its lists back. The statement selects
   * by id alone, because `requireRunningRun` has already checked access and status.
   */
  updateRun(runId: string, update: SkillRunUpdate): SkillRun {
    // Taken once, so the entries added by this update carry the same time as the row.
    const time = timestamp()
    const run = applySkillRunUpdate(this.requireRunningRun(runId), update, time)
    this.#db
      .prepare(
        `UPDATE local_skill_runs SET loaded_modules_json = @loadedModules, quality_gates_json = @qualityGates,
          degradations_json = @degradations, notes_json = @notes, output_json = @output, updated_at = @time
        WHERE id = @runId`,
      )
      .run({
        runId,
        time,
        loadedModules: JSON.stringify(run.loadedModules),
        qualityGates: JSON.stringify(run.qualityGates),
        degradations: JSON.stringify(run.degradations),
        notes: JSON.stringify(run.notes),
        output: run.output ? JSON.stringify(run.output) : null,
      })
    return this.requireRun(runId)
  }

  /**
   * An output given here replaces the stored one; without it `coalesce` keeps what earlier updates
   * reported.
   */
  finishRun(runId: string, { status, output }: { status: SkillRunOutcome; output?: JsonRecord }): SkillRun {
    // Throws before anything is written, so a run refused as completed stays running and can be
    // mended or ended otherwise.
    assertSkillRunCanFinish(this.requireRunningRun(runId), status)
    this.#db
      .prepare(
        `UPDATE local_skill_runs SET status = @status, output_json = coalesce(@output, output_json),
          completed_at = @time, updated_at = @time
        WHERE id = @runId`,
      )
      .run({ runId, status, output: output ? JSON.stringify(output) : null, time: timestamp() })
    return this.requireRun(runId)
  }

  /** Opens the test together with its two runs; only the skill's run has gates to pass. */
  createAbTest(input: SkillAbTestInput, workspaceId: string): SkillAbTest {
    this.#scope.requireAccessible(workspaceId)
    // Only the registration is checked, so a disabled package can still be tested.
    this.requirePackage(input.skillId, input.skillVersion)
    // Checked now because the rubric is stored for good; scoring later divides by its ranges and
    // weights without checking them again.
    validateMetrics(input.metrics)
    const { projectId, episodeId, skillId, skillVersion } = input
    const id = `skill_ab_${randomUUID()}`
    // Drawn before the inserts, since the test's row names both runs and each run names the test.
    const [baselineRunId, skillRunId] = [newSkillRunId(), newSkillRunId()]
    const time = timestamp()
    // All three rows or none: a test without its runs could be neither scored nor followed.
    this.#db.transaction(() => {
      this.#db
        .prepare(
          `INSERT INTO local_skill_ab_tests (id, workspace_id, project_id, episode_id, title, skill_id, skill_version, input_json,
            metrics_json, baseline_run_id, skill_run_id, status, created_at, updated_at)
          VALUES (@id, @workspaceId, @projectId, @episodeId, @title, @skillId, @skillVersion, @input, @metrics, @baselineRunId,
            @skillRunId, 'running', @time, @time)`,
        )
        .run({
          id,
          workspaceId,
          projectId,
          episodeId: episodeId ?? null,
          title: input.title,
          skillId,
          skillVersion,
          input: JSON.stringify(input.input),
          metrics: JSON.stringify(input.metrics),
          baselineRunId,
          skillRunId,
          time,
        })
      // Both runs get the same input, skill and test id, which is what makes them comparable.
      const run = { projectId, episodeId, skillId, skillVersion, input: input.input, abTestId: id }
      // Passes no gates, so its list is stored empty.
      this.#insertRun(baselineRunId, { ...run, variant: 'baseline' }, workspaceId, time)
      // Has no variant of its own; `#insertRun` fills in `skill`.
      this.#insertRun(skillRunId, { ...run, requiredQualityGates: input.requiredQualityGates }, workspaceId, time)
    })()
    return this.requireAbTest(id)
  }

  /**
   * Null when the test is absent or its workspace is out of reach, as in `getRun`.
   */
  getAbTest(testId: string): SkillAbTest | null {
    const row = this.#scope.get(
      this.#db.prepare<unknown[], SkillAbTestRow>(
        `SELECT * FROM local_skill_ab_tests WHERE id = @testId AND workspace_id IN ${ACCESSIBLE_WORKSPACES}`,
      ),
      { testId },
    )
    return row ? toSkillAbTest(row) : null
  }

  requireAbTest(testId: string): SkillAbTest {
    const test = this.getAbTest(testId)
    if (!test) throw new Error(`Skill A/B test ${testId} was not found.`)
    return test
  }

  /** Scores one finished run of the pair; the second score completes the test. */
  scoreAbVariant(testId: string, scored: Pick<SkillAbScore, 'variant' | 'metricScores' | 'evidence'>): SkillAbTest {
    const { variant, metricScores, evidence } = scored
    const test = this.#requireRunningAbTest(testId)
    // Goes through the access check again, this time for the run's own workspace.
    const run = this.requireRun(variant === 'baseline' ? test.baselineRunId : test.skillRunId)
    // A failed run has no score. A test with such a run ends through `finishAbTest` instead.
    if (run.status !== 'completed' && run.status !== 'degraded') {
      throw new Error(`A/B ${variant} run must finish as completed or degraded before scoring; found ${run.status}.`)
    }
    const scoredAt = timestamp()
    // Throws on an unknown, missing or out-of-range score before the test is written.
    const weightedScore = calculateWeightedScore(test.metrics, metricScores)
    // Drops an earlier score of this variant, so a variant can be rescored while the other is
    // still open. What remains is the other variant's score, if there is one.
    const others = test.scores.filter((score) => score.variant !== variant)
    const scores: SkillAbScore[] = [...others, { variant, metricScores, weightedScore, evidence, scoredAt }]
    // Scoring `skill` twice leaves one entry and a running test, as no other variant remains each
    // time. Scoring `baseline` then finds the skill's entry and completes the test, after which
    // neither can be scored again.
    return this.#writeAbTest({
      ...test,
      scores,
      status: others.length > 0 ? 'completed' : 'running',
      completedAt: others.length > 0 ? scoredAt : undefined,
      updatedAt: scoredAt,
    })
  }

  /** Closes a test that can't be scored, once both its runs have ended. */
  finishAbTest(testId: string, closure: { status: SkillAbTestClosure; reason: string }): SkillAbTest {
    const test = this.#requireRunningAbTest(testId)
    // Collects the variants still running, for the message. A run that can't be read counts as not
    // running and does not hold up the closure.
    const running = [test.baselineRunId, test.skillRunId].flatMap((runId) => {
      const run = this.getRun(runId)
      return run?.status === 'running' ? [run.variant] : []
    })
    if (running.length > 0) {
      throw new Error(
        `Skill A/B test cannot close while variant runs are still running (${running.join(', ')}). Finish them explicitly first.`,
      )
    }
    const statusReason = closure.reason.trim()
    if (statusReason === '') throw new Error('Finishing a Skill A/B test requires a non-empty reason.')
    const time = timestamp()
    // A score already given to one variant stays with the closed test.
    return this.#writeAbTest({ ...test, status: closure.status, statusReason, completedAt: time, updatedAt: time })
  }

  /**
   * Guards scoring and closing alike, so a test that has ended keeps its status and scores.
   */
  #requireRunningAbTest(testId: string): SkillAbTest {
    const test = this.requireAbTest(testId)
    if (test.status !== 'running') throw new Error(`Skill A/B test ${testId} is already ${test.status}.`)
    return test
  }

  /**
   * Takes a whole test but stores only its scores, status, reason and times; a change to another
   * field would be lost when the row is read back. Callers have checked access and status, as the
   * statement looks at the id alone.
   */
  #writeAbTest(test: SkillAbTest): SkillAbTest {
    this.#db
      .prepare(
        `UPDATE local_skill_ab_tests SET scores_json = @scores, status = @status, status_reason = @statusReason,
          completed_at = @completedAt, updated_at = @updatedAt
        WHERE id = @id`,
      )
      .run({
        id: test.id,
        scores: JSON.stringify(test.scores),
        status: test.status,
        statusReason: test.statusReason ?? null,
        completedAt: test.completedAt ?? null,
        updatedAt: test.updatedAt,
      })
    return this.requireAbTest(test.id)
  }

  /**
   * Checks nothing itself: access and package are the callers' task. For an A/B test it runs
   * inside their transaction, with the test's own time.
   */
  #insertRun(id: string, input: SkillRunInput, workspaceId: string, time: string): void {
    this.#db
      .prepare(
        `INSERT INTO local_skill_runs (id, skill_id, skill_version, workspace_id, project_id, episode_id, session_id, ab_test_id,
          variant, status, input_json, loaded_modules_json, quality_gates_json, created_at, updated_at)
        VALUES (@id, @skillId, @skillVersion, @workspaceId, @projectId, @episodeId, @sessionId, @abTestId, @variant, 'running',
          @input, @loadedModules, @qualityGates, @time, @time)`,
      )
      .run({
        id,
        workspaceId,
        time,
        skillId: input.skillId,
        skillVersion: input.skillVersion,
        projectId: input.projectId,
        episodeId: input.episodeId ?? null,
        sessionId: input.sessionId ?? null,
        abTestId: input.abTestId ?? null,
        variant: input.variant ?? 'skill',
        input: JSON.stringify(input.input ?? {}),
        loadedModules: JSON.stringify(toTexts(input.loadedModules).map((moduleId) => ({ moduleId, loadedAt: time }))),
        qualityGates: JSON.stringify(declareRequiredGates(input.requiredQualityGates)),
      })
  }
}

/**
 * Random ids need no look at the table, so `createAbTest` can draw two before it writes a row.
 */
function newSkillRunId(): string {
  return `skill_run_${randomUUID()}`
}
