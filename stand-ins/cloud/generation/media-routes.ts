/*
 * Takes submissions of images and videos and makes the sample files that answer them. Both routes
 * run one procedure: find or prepare the task, check model and price, then hand the task and a
 * make function to the task list, which takes the credits. No picture or clip is made during that
 * request. The maker runs when a later status read finishes the task, and its files are then
 * stored as assets of the owner.
 */
import sharp from 'sharp'
import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import type { Route } from '../../loopback-service'
import { clipSize, pictureSize } from '../../media/media-desk'
import { makeSampleClip, makeSamplePicture, wordResult } from '../../sample-media'
import { cloudRefusal } from '../cloud-desk'
import type { CloudAsset } from './assets'
import { type ListedModel, priceChanged, priceOf } from './catalogue'
import type { GenerationDesk } from './generation-desk'
import { type CloudTask, describeTask } from './tasks'

interface Submission {
  task: CloudTask
  model: ListedModel
  options: JsonRecord
  references: CloudAsset[]
  /** The number in the caption makes every result another one. */
  wording: { label: string; caption: string }
}

/** Steps: "submit-image", "submit-video". */
export function mediaRoutes({ accounts, catalogue, assets, tasks }: GenerationDesk): Route[] {
  const route = (kind: 'image' | 'video', referenceField: string): Route => ({
    method: 'POST',
    path: `/v1/generate/${kind}`,
    step: `submit-${kind}`,
    async answer(request, charge) {
      const { json } = request
      const ownerId = accounts.of(request).id
      const task = json.task_id ? tasks.of(request, json.task_id) : tasks.prepare(ownerId, `${kind}_generation`, json, json)
      // A repeated submission gets the task as it stands and isn't charged again. The test of paid
      // is needed because a task just prepared from this body has the same key.
      if (task.idempotencyKey === json.idempotency_key && task.paid) return { json: { task: await describeTask(task) } }
      if (task.status !== 'pending') throw cloudRefusal(409, 'RESOURCE_CONFLICT', 'The task is not open for a submission.')

      const [model, options] = [catalogue.find(json.model_id, `${kind}_generation`), toRecord(json.options)]
      const references = toList(json[referenceField]).map((id) => assets.find(id, ownerId))
      for (const reference of references) assets.complete(reference)
      const credits = task.lockedCredits ?? mediaPriceOf(model, json)
      // Both limits are optional: without them the current version and price count as agreed. With
      // max_credits at 10, a price of 12 is refused.
      const isAgreed =
        (options.pricing_version ?? catalogue.version) === catalogue.version && credits <= Number(options.max_credits ?? credits)
      if (!isAgreed) throw priceChanged()

      // Counts from 1. The task is in the list by now, whether it was looked up or just prepared.
      const serial = tasks.all.indexOf(task) + 1
      const wording = wordResult(toText(json.prompt), serial, 'Cloud')
      // Only stored with the order here. The task's poll calls it and keeps the promise, so
      // reading a finished task again makes no new files.
      const make = async () => {
        const results = await (kind === 'image' ? makeImages : makeVideo)({ task, model, options, references, wording })
        return { generated_assets: results.map(({ bytes, facts }) => describeResult(assets.addResult(ownerId, bytes, { kind, ...facts }))) }
      }
      tasks.submit(task, json, { model, credits, make }, charge)
      return { json: { task: await describeTask(task) } }
    },
  })
  return [route('image', 'asset_ids'), route('video', 'reference_asset_ids')]
}

/**
 * A video upscale costs exactly the credits the client allows, or 1 if it names no limit, so it
 * can't exceed its own limit.
 */
function mediaPriceOf(model: ListedModel, { options, duration_seconds = 1 }: JsonRecord): number {
  const { target_kind, max_credits, resolution } = toRecord(options)
  // The real service measures the source for this.
  if (target_kind === 'video_upscale') return Number(max_credits ?? 1)
  // Without a duration one second is charged, which gives an image its plain price; 5 seconds of
  // video at 4 give 20.
  return priceOf(model, resolution, Number(duration_seconds))
}

async function makeImages({ model, options, references: [source], wording }: Submission) {
  const { resolution, aspectRatio, upscale_factor, target_kind } = options
  // An edit keeps the shape of its source.
  const base = toText(target_kind).startsWith('image_') && source ? await sharp(source.bytes).metadata() : undefined
  // With a factor the source is scaled: 800 by 600 times 2 gives 1600 by 1200. Without one, the
  // source's ratio 800:600 goes with the resolution asked for.
  const size =
    base && upscale_factor
      ? { width: base.width * Number(upscale_factor), height: base.height * Number(upscale_factor) }
      : pictureSize(toText(resolution), base ? `${base.width}:${base.height}` : aspectRatio)
  // One task of this model yields four pictures for a single price.
  const variants = model.id === 'image-model-youchuan-8-2' ? ['a', 'b', 'c', 'd'] : ['']
  return Promise.all(
    variants.map(async (variant) => ({
      bytes: await makeSamplePicture({
        ...size,
        ...wording,
        label: wording.label + variant,
        isCutOut: target_kind === 'image_remove_background',
      }),
      facts: { file_name: `picture${variant}.png`, content_type: 'image/png', ...size },
    })),
  )
}

/**
 * Shape and duration come from the submitted input, which has replaced the prepared one by the
 * time this runs.
 */
async function makeVideo({ task: { input }, options, wording }: Submission) {
  const size = clipSize(options.target_kind === 'video_upscale' ? '1080p' : toText(options.resolution), input.aspect_ratio)
  const seconds = Number(input.duration_seconds)
  // The cloud passes on what the makers of its generating models deliver.
  const isHevc = options.resolution === '1080p' && options.target_kind !== 'video_upscale'
  // Sound is left out only if generate_audio is exactly false.
  const bytes = await makeSampleClip({ ...size, ...wording, seconds, hasSound: options.generate_audio !== false, isHevc })
  return [{ bytes, facts: { file_name: 'clip.mp4', content_type: 'video/mp4', ...size, duration_seconds: seconds } }]
}

function describeResult({ id, facts: { kind, content_type, size_bytes, source_blob_hash } }: CloudAsset) {
  return { asset_id: id, kind, content_type, size_bytes, sha256: source_blob_hash, storage_key: `results/${id}` }
}
