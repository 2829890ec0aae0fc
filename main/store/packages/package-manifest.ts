/*
 * Checks the JSON of a package with zod before an import uses it. readManifest compares kind and
 * version first, then hands the manifest to parsePackageValue, which turns a failed parse into one
 * readable error.
 */
import { z } from 'zod'
import { isBlobHash } from '#schema/blob-hash'
import { isRecord } from '#schema/record-reading'
import type { StoredZip } from './stored-zip-reader'

const MEDIA_TYPE = /^[\w.+-]+\/[\w.+-]+$/

/**
 * A malformed mimeType or sizeBytes becomes null, while a bad hash, path, flag or kind refuses the
 * package.
 */
const packageBlob = z.object({
  hash: z.string().refine(isBlobHash, 'Not a blob hash'),
  packagePath: z.string(),
  /** False for a blob whose file was missing when the package was made. */
  included: z.boolean(),
  kind: z.string().min(1).optional(),
  mimeType: z.string().regex(MEDIA_TYPE).nullish().catch(null),
  sizeBytes: z.int().nonnegative().nullish().catch(null),
})

export type PackageBlob = z.infer<typeof packageBlob>

export const packageBlobs = z.array(packageBlob)

/** What a package says about itself, provided that it is one of that kind. */
export async function readManifest<Schema extends z.ZodType>(
  zip: StoredZip,
  packageType: 'world' | 'project',
  schema: Schema,
  unsupported: string,
  path = 'manifest.json',
): Promise<z.output<Schema>> {
  const manifest = await zip.readJson(path)
  // Comes before the schema, so that a package of another kind gets the caller's message and not
  // one about some field.
  if (!isRecord(manifest) || manifest.packageType !== packageType || manifest.schemaVersion !== 1) throw new Error(unsupported)
  return parsePackageValue(schema, manifest)
}

export function parsePackageValue<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const { data, error } = schema.safeParse(value)
  if (!error) return data
  const [issue] = error.issues
  throw new Error(`Invalid package: ${issue?.path.join('.')}: ${issue?.message}`, { cause: error })
}
