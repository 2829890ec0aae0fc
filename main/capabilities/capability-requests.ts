import type { ImageGenerationRequest, PricedRequest } from '#schema/generation/media-requests'
import type { GeneratedImageAsset, GeneratedVideoAsset } from '#schema/generation/results'
import { answer, type Handlers, type Sender } from '../platform/bridge'
import type { ScriptSpreadsheetImportRunner } from '../scripts'
import { type LocalStore, requireArray, requireOneOf, requireRecord, requireString } from '../store'
import { describeAsOrdered } from './as-ordered'
import { findSamePicture } from './asset-pictures'
import type { AssetEditorGenerationRunner } from './asset-editor-generation-runner'
import type { CapabilityService } from './capability-service'
import { findSameNodeOrder } from './same-node-order'
import { type CloudSignInServices, createSameAccountCheck, ensureCloudAuthentication } from './cloud-sign-in'
import type { DesktopGenerationTaskAudit } from './generation-task-audit'
import { generateImageInput, generateVideoInput } from './inputs/media-inputs'
import { optimizeVideoPromptInput, promptRunSearch } from './inputs/prompt-inputs'
import { analyzeScriptSpreadsheetColumnsInput, extractNovelAssetsInput, generateScriptInput } from './inputs/script-inputs'

interface Services {
  store: LocalStore
  service: CapabilityService
  signIn: CloudSignInServices
  audit: DesktopGenerationTaskAudit
  assetEditor: AssetEditorGenerationRunner
  spreadsheetImports: Pick<ScriptSpreadsheetImportRunner, 'run'>
}

export function capabilityRequests({
  store,
  service,
  signIn,
  audit,
  assetEditor,
  spreadsheetImports,
}: Services): Required<Handlers<'capabilities'>> {
  const signedIn = ({ window }: Sender) => ensureCloudAuthentication(signIn, window)
  const readyToPay = async ({ generationMode }: PricedRequest, sender: Sender) => {
    if (service.usesCloudGeneration(generationMode)) await signedIn(sender)
  }

  return {
    generateImage: answer(one(generateImageInput), async (given, sender) => {
      const request = describeAsOrdered(store, given)
      try {
        // The task can't be recorded before it is known who pays.
        await readyToPay(request, sender)
        return await audit.run('image', request, async (record) => {
          const takeSame = findSamePicture(store, request) ?? findSameNodeOrder<GeneratedImageAsset>(store, 'image', request)
          if (takeSame) return takeSame()
          const image = await assetEditor.run(request, (event) => {
            sender.send('capabilities.onImageGenerationProgress', event)
            record(event)
          })
          if (!sender.isListening()) bringPicture(store, request, image)
          return image
        })
      } catch (error) {
        assetEditor.refuse(request, error)
        throw error
      }
    }),
    generateVideo: answer(one(generateVideoInput), async (given, sender) => {
      await readyToPay(given, sender)
      const request = describeAsOrdered(store, given)
      return audit.run('video', request, (record) => {
        const takeSame = findSameNodeOrder<GeneratedVideoAsset>(store, 'video', request)
        if (takeSame) return takeSame()
        return service.generateVideo(request, (event) => {
          sender.send('capabilities.onVideoGenerationProgress', event)
          record(event)
        })
      })
    }),
    generateScript: answer(one(generateScriptInput), async (request, sender) => {
      await readyToPay(request, sender)
      return service.generateScript(request, (event) => sender.send('capabilities.onScriptGenerationProgress', event))
    }),
    hasImageGenerationRun: answer(text('Image generation run id'), (runId) => service.hasImageGenerationRun(runId)),
    hasVideoGenerationRun: answer(text('Video generation run id'), (runId) => service.hasVideoGenerationRun(runId)),
    getImageGenerationResult: answer(text('Image generation run id'), (runId) => audit.findResult('image', runId)),
    getVideoGenerationResult: answer(text('Video generation run id'), (runId) => audit.findResult('video', runId)),
    getGenerationRunTaskId: answer(text('Generation run id'), (runId) => audit.findResumableTaskId(runId)),
    wasGenerationRunNeverSent: answer(text('Generation run id'), (runId) => audit.wasNeverSent(runId)),
    wasGenerationRunSent: answer(text('Generation run id'), (runId) => audit.wasSent(runId)),
    hasScriptGenerationRun: answer(text('Script generation run id'), (runId) => service.hasScriptGenerationRun(runId)),
    leaveScriptGenerationRun: answer(
      (runId, isLeft) => [requireString(runId, 'Script generation run id'), isLeft === true] as const,
      (runId, isLeft) => service.leaveScriptRun(runId, isLeft),
    ),
    settleScriptGenerationRun: answer(text('Script generation run id'), (runId) => service.settleScriptRun(runId)),
    isScriptWritten: answer(one(generateScriptInput), (request) => service.isScriptWritten(request)),

    extractNovelAssets: answer(one(extractNovelAssetsInput), (request) => service.extractNovelAssets(request)),
    analyzeScriptSpreadsheetColumns: answer(one(analyzeScriptSpreadsheetColumnsInput), async (request, sender) => {
      await readyToPay(request, sender)
      return service.analyzeScriptSpreadsheetColumns(request)
    }),
    runScriptSpreadsheetImport: answer(one(spreadsheetImportInput), (input) => spreadsheetImports.run(input)),
    optimizeVideoPrompt: answer(one(optimizeVideoPromptInput), (request, { window }) => {
      const checkAccount = service.usesCloudGeneration(request.generationMode) ? createSameAccountCheck(signIn, window) : undefined
      if (!request.resume) checkAccount?.()
      return service.optimizeVideoPrompt(request, checkAccount)
    }),
    findPromptRuns: answer(one(promptRunSearch), (search) => service.findPromptRuns(search)),
    cancelPromptGenerationRuns: answer(one(promptRunIds), (runIds) => service.cancelPromptGenerationRuns(runIds)),
    getVideoPromptComposerVersion: () => service.getVideoPromptComposerVersion(),

    getCloudGenerationAccount: answer(
      (forceRefresh) => [forceRefresh === true],
      async (forceRefresh, sender) => {
        await signedIn(sender)
        return service.getCloudGenerationAccount(forceRefresh)
      },
    ),
    checkCloudGenerationTask: answer(text('Cloud generation task id'), (taskId) => service.requestImmediateCloudTaskCheck(taskId)),
    cancelCloudGenerationTask: answer(text('Cloud generation task id'), async (taskId, sender) => {
      await signedIn(sender)
      return service.cancelCloudGenerationTask(taskId)
    }),
    cancelVideoBeforeSubmission: answer(text('Video generation run id'), (runId) => service.cancelVideoBeforeSubmission(runId)),
    getBaiduReferenceAssetStatus: answer(referenceAsset, async (blobHash, kind, sender) => {
      await signedIn(sender)
      return service.getBaiduReferenceAssetStatus(blobHash.toLowerCase(), kind)
    }),
    registerBaiduReferenceAsset: answer(referenceAsset, async (blobHash, kind, sender) => {
      await signedIn(sender)
      return service.registerBaiduReferenceAsset(blobHash, kind)
    }),
  }
}

/** Whatever goes wrong here, the picture is paid for, and its canvas can still take it. */
function bringPicture(store: LocalStore, request: ImageGenerationRequest, image: GeneratedImageAsset): void {
  try {
    store.orderedPictures.bring({ kind: 'image', input: { ...request } }, image)
  } catch (error) {
    console.error('[generation] A picture could not be given to its World.', error)
  }
}

function one<Argument>(read: (value: unknown) => Argument) {
  return (value: unknown): [Argument] => [read(value)]
}

function text(label: string) {
  return one((value) => requireString(value, label))
}

function promptRunIds(value: unknown): string[] {
  return requireArray(value, 'Prompt generation run ids are required.').map((runId, index) =>
    requireString(runId, `Prompt generation run id ${index + 1}`),
  )
}

function spreadsheetImportInput(value: unknown) {
  const input = requireRecord(value, 'Spreadsheet import')
  return {
    projectId: requireString(input.projectId, 'Project id'),
    windowId: requireString(input.windowId, 'Window id'),
    runId: requireString(input.runId, 'Import run id'),
    resume: input.resume === true,
    retry: input.retry === true,
  }
}

function referenceAsset(hash: unknown, kind: unknown): [string, 'image' | 'video'] {
  const blobHash = requireString(hash, 'Reference asset blob hash')
  if (!/^sha256:[\da-f]{64}$/i.test(blobHash)) throw new Error('Reference asset blob hash is invalid.')
  return [blobHash, requireOneOf(['image', 'video'], kind, 'Only image and video assets can be uploaded.')]
}
