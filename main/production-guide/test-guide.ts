import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { packGuide } from '../../scripts/pack-guide.mjs'
import { ProductionGuide, type ProductionGuideBundle } from './production-guide'

/** The guide as the build ships it, or as `change` leaves it. */
export function openTestGuide(change?: (bundle: ProductionGuideBundle) => void): ProductionGuide {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-guide-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const bundle: ProductionGuideBundle = JSON.parse(packGuide())
  change?.(bundle)
  writeFileSync(join(folder, 'guide.json'), JSON.stringify(bundle))
  return new ProductionGuide(join(folder, 'guide.json'))
}
