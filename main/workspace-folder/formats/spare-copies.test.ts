import { expect, test } from 'vitest'
import { isNamedAsConflict, isNamedAsCopy, isNamedAsVersion } from './spare-copies'

/** What cloud drives call the second of two versions of "Quay.png", "码头.png" and "港.png". */
const copies = [
  ["Quay (Lan's conflicted copy 2026-05-01)", 'Quay'],
  ['Quay.sync-conflict-20260501-120000-ABCDEFG', 'Quay'],
  ['Quay_DiskStation_May-01-120000-2026_Conflict', 'Quay'],
  ['码头 (兰 的冲突副本 2026-05-01)', '码头'],
  ['码头（冲突文件）', '码头'],
  ['港 (蘭 的衝突複本 2026-05-01)', '港'],
  ['港 (蘭 の競合コピー 2026-05-01)', '港'],
] as const
test.each(copies)('"%s" is another version of "%s", whatever is in it', (title, name) => {
  expect([isNamedAsCopy(title, name), isNamedAsConflict(title, name)]).toEqual([true, true])
})

test.each(['Quay (1)', 'Quay 2', 'Quay-DESKTOP-4F2A'])('"%s" may be another version, or a copy of the user’s own', (title) => {
  expect([isNamedAsVersion(title, 'Quay'), isNamedAsConflict(title, 'Quay')]).toEqual([true, false])
})

test.each([
  ['码头冲突', '码头'],
  ['Quay conflict', 'Quay'],
  ['Quay at night', 'Quay'],
  ['Quayside', 'Quay'],
])('"%s" is no version of "%s", but has a name of its own', (title, name) => {
  expect([isNamedAsConflict(title, name), isNamedAsVersion(title, name)]).toEqual([false, false])
})
