import { expect, test } from 'vitest'
import { addTestBlob, openTestStore } from '../test-store'

test('remembers the cloud asset of a stored result, for the account that owns it alone', () => {
  const store = openTestStore({ userId: 'mei' })
  const { cloudAssetBindings } = store
  const blobHash = addTestBlob(store)
  const provider = { provider: 'volcengine', providerGroupId: null, providerAssetId: 'own', providerAssetStatus: 'pending' }
  const binding = { blobHash, cloudOwnerId: 'mei', cloudAssetId: 'asset', cloudTaskId: 'task', cloudStorageKey: null, ...provider }
  cloudAssetBindings.upsertCloudAssetBinding(binding)
  cloudAssetBindings.upsertCloudAssetBinding({ ...binding, providerAssetStatus: 'active' })
  expect(cloudAssetBindings.getCloudAssetBinding(blobHash, 'mei')).toEqual({ ...binding, providerAssetStatus: 'active' })
  expect(() => cloudAssetBindings.upsertCloudAssetBinding({ ...binding, blobHash: 'sha256:gone' })).toThrow('was not found.')

  store.setAccessContext('lin')
  expect(cloudAssetBindings.getCloudAssetBinding(blobHash, 'mei')).toBeNull()
  const refused = 'Cloud asset binding owner must be the active account.'
  expect(() => cloudAssetBindings.upsertCloudAssetBinding(binding)).toThrow(refused)
})
