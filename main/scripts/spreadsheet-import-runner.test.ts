import { beforeEach, describe, expect, test, vi } from 'vitest'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { GeneratedScript } from '#schema/production/generated-script'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createTextWorkbook } from '#schema/scripts/spreadsheets/sample-workbook'
import { syncScriptShotAssetReferences } from '#schema/scripts/mentions/script-asset-mentions'
import { SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES } from '#schema/scripts/grouping/shot-grouping-capabilities'
import { importScriptSpreadsheet } from '#schema/scripts/spreadsheets/spreadsheet-import'
import {
  createScriptSpreadsheetJob,
  type SpreadsheetImportJob,
  type SpreadsheetImportSelection,
} from '#schema/scripts/spreadsheets/spreadsheet-import-job'
import { CanvasDocumentRepository } from '../db'
import { openTestProject, TEST_WORKSPACE_ID } from '../db/test-project'
import { ScriptSpreadsheetImportRunner } from './spreadsheet-import-runner'

const PROJECT = 'project_1'
/**
 * The empty length in the second row is what makes the runner ask for duration planning. The other
 * two rows bring their own 3 and 4 seconds.
 */
const imported = importScriptSpreadsheet({
  bytes: createTextWorkbook([
    ['时长', '画面', '对白'],
    ['3', '陈伯敲门', ''],
    ['', '林夏点灯', ''],
    ['4', '陈伯进屋', '陈伯：好大的雨。'],
  ]),
  fileName: '雨夜.xlsx',
  locale: 'zh',
})

let canvases: CanvasDocumentRepository
beforeEach(() => {
  canvases = new CanvasDocumentRepository(openTestProject())
  // An unusable answer that throws while it is applied is reported with a warning, which several
  // cases below provoke on purpose.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

/** What the interface does before it asks for a run. */
function startJob(
  selection: SpreadsheetImportSelection = { generationMode: 'cloud', locale: 'zh' },
  script = imported,
  phase?: SpreadsheetImportJob['phase'],
) {
  const job = createScriptSpreadsheetJob(script, selection, SAFE_LOCAL_SCRIPT_SHOT_GROUPING_CAPABILITIES, phase)
  const data = { status: 'succeeded', script, scriptOpenedAt: '2024-05-01', spreadsheetImportJob: job }
  // The date lies ahead of the clock, so the runner can't simply stamp the current time. It has to
  // go one millisecond past the stored time with each save.
  canvases.save(PROJECT, {
    updatedAt: '2099-01-01T00:00:00.000Z',
    windows: [
      { id: 'note', type: 'text' },
      { id: 'node', type: 'script', data },
    ],
  })
  return { projectId: PROJECT, windowId: 'node', runId: job.id }
}

const readData = () => {
  // The script node is found by its position, second after the note, so startJob must keep that
  // order.
  const windows = canvases.get(PROJECT)?.windows as { data: JsonRecord }[]
  return windows[1]?.data as { script: GeneratedScript; spreadsheetImportJob: SpreadsheetImportJob } & JsonRecord
}
/**
 * Writes past the runner, as another part of the program would. The job's stored script hash stays
 * as it was, which is how the runner notices a changed script.
 */
const changeData = (change: (data: ReturnType<typeof readData>) => void) => {
  const document = canvases.get(PROJECT)!
  change((document.windows as { data: ReturnType<typeof readData> }[])[1]!.data)
  canvases.save(PROJECT, document)
}

/** Answers as the models do, and notes each question that is new to them. */
function createModels(change: (mode: unknown, answer: JsonRecord) => JsonRecord | Promise<JsonRecord> = (_, answer) => answer) {
  const asked: string[] = []
  const generate = async (request: JsonRecord, onProgress: (event: { taskId?: string }) => void) => {
    const { responseMode, cloudTaskId } = request
    // A request with a task id continues a question that the cloud already has, so it doesn't
    // count as a new one.
    if (!cloudTaskId) asked.push(String(responseMode))
    // The task is told before the first await, so the runner saves its id while the answer is
    // still open. A program that ends at this point can pick the task up again.
    onProgress({ taskId: `task-${String(responseMode)}` })
    const answer = answerTo(responseMode)
    // Grouping and audit are asked side by side. Without this pause the change for the grouping
    // answer would run before the audit had been asked at all.
    await Promise.resolve()
    return change(responseMode, answer)
  }
  return { asked, generate }
}

function answerTo(responseMode: unknown): JsonRecord {
  // The rows come from the job's source script, since the script in the node has fewer shots once
  // it is grouped.
  const { shots } = readData().spreadsheetImportJob.sourceScript
  if (responseMode === 'script_shot_grouping') {
    return {
      shotGroupingPlan: {
        groups: [{ segments: [{ sourceShotIndex: 1 }, { sourceShotIndex: 2 }] }, { segments: [{ sourceShotIndex: 3 }] }],
      },
    }
  }
  const characters = responseMode === 'spreadsheet_asset_audit' ? [createSampleAsset({ id: 'chen', name: '陈伯' })] : []
  // Each row gets a length here, even those that have one, so a planner result that overwrote the
  // sheet's own lengths would show in the totals.
  const answered = shots.map((shot) => ({
    ...shot,
    durationSeconds: 6,
    editorialDurationSeconds: 5,
    requiredAssetNames: shot.index === 2 ? [] : ['陈伯'],
  }))
  return { script: { title: '', summary: '', characters, scenes: [], props: [], shots: answered } }
}

/**
 * The check runs once for each attempted save, so a counter inside it numbers the saves. Reading
 * still works after a refusal.
 */
const createRunner = (generate: ReturnType<typeof createModels>['generate'], isAlive = () => true) =>
  new ScriptSpreadsheetImportRunner(
    {
      getCanvasDocument: (projectId) => canvases.get(projectId),
      saveCanvasDocument(projectId, document) {
        if (!isAlive()) throw new Error('The program has ended.')
        canvases.save(projectId, document)
      },
      listProjects: () => [{ id: PROJECT, workspaceId: TEST_WORKSPACE_ID }],
    },
    generate,
  )

/**
 * In the order of the job's steps: duration, grouping, audit. Cases below pick questions by this
 * position.
 */
const QUESTIONS = ['spreadsheet_duration_planning', 'script_shot_grouping', 'spreadsheet_asset_audit']

test('a job plans, groups and audits an imported storyboard', async () => {
  const models = createModels()
  await createRunner(models.generate).run(startJob())
  expect(models.asked).toEqual(QUESTIONS)
  const { script, spreadsheetImportJob: job, ...data } = readData()
  // Rows 1 and 2 become one shot of 3 + 5 = 8 seconds, the 5 being the planned length. Row 3 keeps
  // its 4 seconds.
  expect(script.shots.map((shot) => [shot.durationSeconds, shot.timelineSegments?.length, shot.referencedAssetIds])).toEqual([
    [8, 2, ['chen']],
    [4, 1, ['chen']],
  ])
  expect(job).toMatchObject({ status: 'succeeded', phase: 'analysis', continuation: 'pending' })
  // The equality ignores undefined values, so this also proves that scriptOpenedAt and the error
  // fields hold nothing any more.
  expect(data).toEqual({
    status: 'succeeded',
    shotGroupingStatus: 'succeeded',
    spreadsheetAssetAuditStatus: 'succeeded',
    assetPreparationStatus: 'idle',
    promptCompositionStatus: 'idle',
  })
  // Each save adds a millisecond to the stored date, so a handful of saves stays below a tenth of
  // a second.
  expect(canvases.get(PROJECT)?.updatedAt).toMatch(/^2099-01-01T00:00:00\.0/u)
})

test('a planned group that is too long for a clip is split, not thrown away', async () => {
  const segments = [1, 2, 3].map((sourceShotIndex) => ({ sourceShotIndex }))
  const models = createModels((mode, answer) =>
    mode === 'script_shot_grouping' ? { shotGroupingPlan: { groups: [{ segments }] } } : answer,
  )
  // Three rows of 7 seconds make 21, more than the 15 that a clip can have. Two rows make 14 and
  // fit, so the third stands alone.
  const script = { ...imported, shots: imported.shots.map((shot) => ({ ...shot, editorialDurationSeconds: 7, durationSeconds: 7 })) }
  await createRunner(models.generate).run(startJob(undefined, script))
  expect(readData()).toMatchObject({ shotGroupingStatus: 'succeeded', spreadsheetImportJob: { status: 'succeeded' } })
  expect(readData().script.shots.map(({ timelineSegments }) => timelineSegments?.length)).toEqual([2, 1])
})

test('a row that the cloud plans longer than a clip can be is cut to a clip, so that the paid grouping can be used', async () => {
  const models = createModels((mode, answer) => {
    // The change sees all three answers, and the one for the grouping holds no script, hence the
    // empty default.
    const { shots = [] } = toRecord(answer.script) as Partial<GeneratedScript>
    const longer = shots.map((shot) => ({ ...shot, durationSeconds: 24, editorialDurationSeconds: 20 }))
    return mode === 'spreadsheet_duration_planning' ? { script: { ...toRecord(answer.script), shots: longer } } : answer
  })
  await createRunner(models.generate).run(startJob())
  expect(readData().spreadsheetImportJob).toMatchObject({ status: 'succeeded', sourceScript: { shots: [{}, { durationSeconds: 15 }, {}] } })
  expect(models.asked).toEqual(QUESTIONS)
})

test('whichever save is refused, one retry finishes the job', async () => {
  let saves = 0
  // This run refuses nothing. It counts the saves of a whole job and leaves the script that each
  // retried job must arrive at.
  await createRunner(createModels().generate, () => ++saves > 0).run(startJob())
  const { script } = readData()
  // The first save only marks the start.
  for (let refused = 2; refused <= saves; refused += 1) {
    let count = 0
    // Just one save is refused, and the count runs on into the retry. The save that marks the job
    // as failed therefore gets through.
    const runner = createRunner(createModels().generate, () => ++count !== refused)
    const input = startJob()
    await runner.run(input)
    expect(readData().spreadsheetImportJob.status, `save ${refused}`).toBe('failed')
    await runner.run({ ...input, retry: true })
    expect(readData(), `save ${refused}`).toMatchObject({ script, spreadsheetImportJob: { status: 'succeeded' } })
  }
})

test('a model call carries the user’s selection and where it belongs', async () => {
  const requests: JsonRecord[] = []
  const input = startJob({ generationMode: 'local_byok', locale: 'en', modelId: 'm' }, { ...imported, shots: imported.shots.slice(0, 1) })
  // Only the requests matter here. The grouping plan names three rows where the script has one,
  // and the job's outcome is not looked at.
  await createRunner((request) => Promise.resolve(requests.push(request)).then(() => answerTo(request.responseMode))).run(input)
  // The only row tells its length.
  expect(requests.map(({ responseMode }) => responseMode)).toEqual(QUESTIONS.slice(1))
  const context = { generationMode: 'local_byok', modelId: 'm', locale: 'en', workspaceId: TEST_WORKSPACE_ID, windowId: 'node' }
  expect(requests[1]).toMatchObject({ ...context, runId: `spreadsheet:${input.runId}:audit`, targetShotCount: 1 })
})

test('lengths that were planned before the job are not asked for again', async () => {
  const models = createModels()
  // The phase alone skips the planning, although the second row still has no length.
  await createRunner(models.generate).run(startJob(undefined, imported, 'analysis'))
  expect(models.asked).toEqual(QUESTIONS.slice(1))
  expect(readData().spreadsheetImportJob.status).toBe('succeeded')
})

test('two requests for one job make one execution', async () => {
  const models = createModels()
  const runner = createRunner(models.generate)
  const input = startJob()
  // Both requests share one key made of project, window and run id, so the second waits for the
  // first one's promise. The later run finds a succeeded job and returns at once.
  await Promise.all([runner.run(input), runner.run({ ...input, resume: true })])
  await runner.run(input)
  expect(models.asked).toEqual(QUESTIONS)
})

describe('whenever the program ends, the job goes on and repeats no answered question', () => {
  for (const generationMode of ['cloud', 'local_byok'] as const) {
    test(generationMode, async () => {
      // Each round allows one save more than the last, until a run gets through without a refusal.
      // That covers an end before every save.
      for (let saves = 0, finished = false; !finished; saves += 1) {
        const input = startJob({ generationMode })
        const before = createModels()
        let savesLeft = saves
        // Once the allowance is used up all further saves fail, even the one that would record the
        // failure, so the run rejects.
        await createRunner(before.generate, () => savesLeft-- > 0)
          .run(input)
          .catch(() => {})
        // A refused save takes the counter below zero.
        finished = savesLeft >= 0

        const steps = readData().spreadsheetImportJob
        // A step needs asking again if no result was saved. In the cloud a saved task id is enough
        // to go on, while for the user's own model it is no help.
        const unanswered = [steps.duration, steps.grouping, steps.audit].flatMap(({ result, taskId }, position) =>
          result || (generationMode === 'cloud' && taskId) ? [] : (QUESTIONS[position] ?? []),
        )
        // A new runner has no answers in memory, so only the document can spare a question.
        const after = createModels()
        const runner = createRunner(after.generate)
        await runner.run({ ...input, resume: true })
        // A question to the user's own model is lost with the program: the user decides to ask again.
        await runner.run({ ...input, retry: true })
        expect(readData().spreadsheetImportJob.status, `after ${saves} saves`).toBe('succeeded')
        // The order may differ: an interrupted grouping waits for the retry, while an audit not
        // yet begun is asked on resuming.
        expect(after.asked.toSorted(), `after ${saves} saves`).toEqual(unanswered.toSorted())
        expect(readData().script.shots).toHaveLength(2)
      }
    })
  }
})

describe('an answer that can’t be used', () => {
  const cases = [
    {
      name: 'of the duration planner ends the job',
      mode: 'spreadsheet_duration_planning',
      answer: {},
      shotCount: 3,
      data: { error: 'Spreadsheet duration planning did not preserve the source shots.' },
    },
    {
      name: 'of the grouping planner leaves the rows ungrouped but audited',
      mode: 'script_shot_grouping',
      answer: { shotGroupingPlan: { groups: [{ segments: [{ sourceShotIndex: 1 }] }] } },
      shotCount: 3,
      data: {
        shotGroupingStatus: 'failed',
        shotGroupingError: 'Spreadsheet grouping did not preserve all source shots.',
        spreadsheetAssetAuditStatus: 'succeeded',
      },
    },
    {
      name: 'of the audit leaves the grouped units',
      mode: 'spreadsheet_asset_audit',
      answer: {},
      shotCount: 2,
      data: { shotGroupingStatus: 'succeeded', spreadsheetAssetAuditStatus: 'failed' },
    },
  ]
  for (const { name, mode, answer, shotCount, data } of cases) {
    test(`${name}, and is asked for again`, async () => {
      const input = startJob()
      await createRunner(createModels((asked, usable) => (asked === mode ? answer : usable)).generate).run(input)
      // The node counts as succeeded even though its job failed, because the imported rows remain
      // usable.
      expect(readData()).toMatchObject({ ...data, status: 'succeeded', spreadsheetImportJob: { status: 'failed' } })
      expect(readData().script.shots).toHaveLength(shotCount)

      // Opening the canvas synchronises its scripts.
      changeData((stored) => Object.assign(stored, syncScriptShotAssetReferences(stored.script)))
      const models = createModels()
      const runner = createRunner(models.generate)
      await runner.run(input)
      expect(models.asked).toEqual([])
      await runner.run({ ...input, retry: true })
      // A failed duration step stops the job before the other two are asked. After any other
      // failure the remaining answers are kept in the job.
      expect(models.asked).toEqual(mode === QUESTIONS[0] ? QUESTIONS : [mode])
      expect(readData()).toMatchObject({ spreadsheetImportJob: { status: 'succeeded' } })
      expect(readData().error).toBeUndefined()
      expect(readData().script.shots).toHaveLength(2)
    })
  }
})

describe('what others do meanwhile', () => {
  const edit = () => changeData(({ script }) => Object.assign(script.shots[0]!, { visualDescription: '陈伯撑着伞敲门' }))

  test('to the script is kept, and the user learns of it', async () => {
    const input = startJob()
    const editing = createModels((mode, answer) => {
      // The edit falls between the question and the applying of its answer, where the runner
      // compares the script with the hash it saved last.
      if (mode === 'spreadsheet_asset_audit') edit()
      return answer
    })
    await expect(createRunner(editing.generate).run(input)).rejects.toThrow('SCRIPT_SPREADSHEET_SOURCE_CHANGED')
    // The retry compares the script before it saves or asks anything, so it fails the same way.
    await expect(createRunner(editing.generate).run({ ...input, retry: true })).rejects.toThrow('SCRIPT_SPREADSHEET_SOURCE_CHANGED')
    expect(readData()).toMatchObject({ spreadsheetImportJob: { status: 'failed' }, error: 'SCRIPT_SPREADSHEET_SOURCE_CHANGED' })
    expect(readData().script.shots[0]?.visualDescription).toBe('陈伯撑着伞敲门')
  })

  test('to a failed job’s script keeps it from being retried', async () => {
    const input = startJob()
    await createRunner(() => Promise.reject(new Error('[QUOTA] No credit.'))).run(input)
    expect(readData()).toMatchObject({
      error: '[QUOTA] No credit.',
      spreadsheetImportJob: { duration: { status: 'failed', error: '[QUOTA] No credit.' } },
    })
    edit()
    const saved = canvases.getSnapshot(PROJECT)
    await expect(createRunner(createModels().generate).run({ ...input, retry: true })).rejects.toThrow('SCRIPT_SPREADSHEET_SOURCE_CHANGED')
    // An equal snapshot shows that the refused retry left even the job's state alone.
    expect(canvases.getSnapshot(PROJECT)).toEqual(saved)
  })

  test('to the job’s continuation is kept', async () => {
    const presenting = createModels((_, answer) => {
      // The runner works on its own copy of the job, which still says pending. It must take this
      // one field from the stored job at each save.
      changeData(({ spreadsheetImportJob }) => Object.assign(spreadsheetImportJob, { continuation: 'presented' }))
      return answer
    })
    await createRunner(presenting.generate).run(startJob())
    expect(readData().spreadsheetImportJob).toMatchObject({ status: 'succeeded', continuation: 'presented' })
  })

  test('to the node ends the job without writing anything', async () => {
    const input = startJob()
    const deleting = createModels((_, answer) => {
      canvases.save(PROJECT, { windows: [] })
      return answer
    })
    await expect(createRunner(deleting.generate).run(input)).rejects.toThrow('Spreadsheet import was replaced or its script was removed.')
    // The empty canvas proves that the runner did not bring the deleted node back with a late
    // save.
    expect(canvases.get(PROJECT)).toEqual({ windows: [] })
    await expect(createRunner(deleting.generate).run(input)).rejects.toThrow('replaced')
  })

  for (const question of QUESTIONS) {
    test(`to the node while ${question} is answered pays for nothing twice when it is undone`, async () => {
      const input = startJob({ generationMode: 'local_byok' })
      let deleted: JsonRecord | null = null
      const models = createModels((mode, answer) => {
        if (mode !== question) return answer
        // This copy shows the step as processing and without a result, because the answer arrives
        // only after the deletion.
        deleted = canvases.get(PROJECT)
        canvases.save(PROJECT, { windows: [] })
        return answer
      })
      const runner = createRunner(models.generate)
      await expect(runner.run(input)).rejects.toThrow('removed')
      canvases.save(PROJECT, deleted!)
      // The same runner has to go on here: it remembers the answer by run id, and looks there
      // before it would declare the step interrupted.
      await runner.run({ ...input, resume: true })
      expect(readData().spreadsheetImportJob.status).toBe('succeeded')
      expect(models.asked).toEqual(QUESTIONS)
    })
  }
})
