import { createHash, randomUUID } from 'node:crypto'
import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import { Refusal, type Route } from '../loopback-service'
import { MediaDesk } from './media-desk'
import { check, checkOneOf } from './request-checks'

/** The cloud service's reference uploads and the storage behind them. Steps: "upload-batch", "upload". */
export function referenceUploadRoutes(): Route[] {
  const desk = new MediaDesk()
  const announced = new Map<string, JsonRecord>()
  return [
    {
      method: 'POST',
      path: '/v1/provider-reference-uploads/batch',
      step: 'upload-batch',
      answer({ json, headers, url }) {
        check(headers['x-tovan-client-id'], 'X-Tovan-Client-Id is required.')
        const items = toList(json.items).map((entry) => {
          const [item, id] = [toRecord(entry), randomUUID()]
          checkOneOf('kind', item.kind, ['image', 'video', 'audio'])
          announced.set(id, item)
          const address = `${url.origin}/uploads/${id}`
          return { upload_url: `${address}?signed`, upload_headers: { 'Content-Type': item.content_type }, read_url: address }
        })
        return { json: { items } }
      },
    },
    {
      method: 'PUT',
      path: /^\/uploads\/(?<id>[^/]+)$/,
      step: 'upload',
      answer({ params: { id = '' }, headers, body }) {
        const item = announced.get(id)
        const hash = `sha256:${createHash('sha256').update(body).digest('hex')}`
        if (item?.sha256 !== hash || item.size_bytes !== body.length || item.content_type !== headers['content-type']) {
          throw new Refusal(403, 'The signature does not match.')
        }
        desk.keepUpload(id, toText(item.content_type), body)
        return {}
      },
    },
    ...desk.routes,
  ]
}
