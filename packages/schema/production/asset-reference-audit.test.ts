/*
 * Checks that the audit counts references by the member that holds them, and that an empty
 * selection finds nothing.
 */
import { expect, test } from 'vitest'
import { auditWorldAssetReferences } from './asset-reference-audit'

// Project a has two references to c1, b has one to s1 and one to c1: four references, two assets.
// The mentions of p1 stand in lists or under other keys, so c drops out.
test('counts what names a selected asset, not what merely lists it', () => {
  const selections = [{ entityId: 'c1' }, { entityId: 's1' }, { entityId: 'p1' }]
  const projects = [
    {
      projectId: 'a',
      document: { windows: [{ id: 'win', data: { entityId: 'c1', script: { characters: [{ promotedEntityId: 'c1' }] } } }] },
    },
    {
      projectId: 'b',
      document: {
        windows: [{ data: { asset: { id: 's1' }, referencedAssetIds: ['p1'], id: ['p1'], sourceNodeId: 'p1' } }, { worldEntityId: 'c1' }],
      },
    },
    { projectId: 'c', document: { windows: [{ data: { worldId: 'p1' } }, null, 4] } },
  ]
  expect(auditWorldAssetReferences(selections, projects)).toEqual({ projectCount: 2, referenceCount: 4, referencedAssetCount: 2 })
  expect(auditWorldAssetReferences([], projects)).toEqual({ projectCount: 0, referenceCount: 0, referencedAssetCount: 0 })
})
