import { createHash } from 'node:crypto'
import { readString, toList, toRecord } from '#schema/record-reading'
import type { Ledger } from './ledger'
import { Refusal, type ServiceRequest, startLoopbackService } from './loopback-service'

interface Item {
  Id: string
  Name: string
  ProjectName: unknown
  GroupId?: unknown
  Status?: string
}

/**
 * The Volcengine asset library of one account. It takes every access key whose id begins with "AK". An asset is "Processing"
 * until it is asked for; then it gets the status that `verdict` gives. Its steps are the names of the actions.
 */
export async function startAssetLibraryStandIn(ledger?: Ledger) {
  const groups: Item[] = []
  const assets: Item[] = []
  const review = { verdict: 'Active' }

  function act(action: string, { json }: ServiceRequest): object {
    const { ProjectName } = json
    const Name = readString(json, 'Name') ?? ''
    if (Name.length > 64) throw refusal(400, 'InvalidParameter.Name', 'The name is too long.')
    switch (action) {
      case 'ListAssetGroups':
      case 'ListAssets': {
        const { GroupIds, Statuses } = toRecord(json.Filter)
        const passes = (filter: unknown, value: unknown) => !filter || toList(filter).includes(value)
        const found = (action === 'ListAssets' ? assets : groups).filter(
          (item) => item.ProjectName === ProjectName && passes(GroupIds, item.GroupId) && passes(Statuses, item.Status),
        )
        const [page, size] = [Number(json.PageNumber), Number(json.PageSize)]
        return { Items: found.slice((page - 1) * size, page * size), TotalCount: found.length }
      }
      case 'CreateAssetGroup':
        return add(groups, 'group', { Name, ProjectName })
      case 'CreateAsset':
        if (!groups.some(({ Id }) => Id === json.GroupId)) throw refusal(404, 'NotFound.Group', 'There is no such group.')
        return add(assets, 'asset', { Name, ProjectName, GroupId: json.GroupId, Status: 'Processing' })
      case 'GetAsset': {
        const asset = assets.find(({ Id }) => Id === json.Id)
        if (!asset) throw refusal(404, 'NotFound.Asset', 'There is no such asset.')
        if (asset.Status === 'Processing') asset.Status = review.verdict
        return asset
      }
    }
    throw refusal(404, 'InvalidActionOrVersion', `There is no action ${action}.`)
  }

  function answer(request: ServiceRequest) {
    const { authorization = '', 'x-content-sha256': bodyHash } = request.headers
    if (!authorization.startsWith('HMAC-SHA256 Credential=AK')) throw refusal(401, 'InvalidAccessKey', 'The access key is not valid.')
    if (bodyHash !== createHash('sha256').update(request.body).digest('hex'))
      throw refusal(403, 'SignatureDoesNotMatch', 'The signature does not match.')
    return { json: { ResponseMetadata: {}, Result: act(actionOf(request), request) } }
  }

  const service = await startLoopbackService({
    name: 'asset-library',
    ledger,
    routes: [{ method: 'POST', path: '/', step: actionOf, answer }],
  })
  /** The studio speaks to the library over HTTPS only. This sends its requests here instead. */
  const send: typeof fetch = (address, request) => fetch(`${service.origin}/${new URL(new Request(address).url).search}`, request)
  return { ...service, groups, assets, review, fetch: send }
}

function actionOf({ url }: ServiceRequest): string {
  return url.searchParams.get('Action') ?? ''
}

function add(items: Item[], kind: string, item: Omit<Item, 'Id'>) {
  const Id = `${kind}-${items.length + 1}`
  items.push({ Id, ...item })
  return { Id }
}

function refusal(status: number, Code: string, Message: string): Refusal {
  return new Refusal(status, Message, { ResponseMetadata: { Error: { Code, Message } } })
}
