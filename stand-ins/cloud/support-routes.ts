import { createHash } from 'node:crypto'
import type { JsonRecord } from '#schema/record-reading'
import type { Route, ServiceRequest } from '../loopback-service'
import { type CloudDesk, cloudRefusal } from './cloud-desk'

export interface DiagnosticReport {
  id: string
  accountId: string
  /** What the sender has said about the archive. */
  announced: JsonRecord
  archive?: Buffer
  status: 'pending' | 'complete' | 'withdrawn'
}

const REPORT_LIFE_MS = 30 * 24 * 3_600_000

/** The logs that a user sends to support. A report is complete only with the archive that was announced. */
export function diagnosticsRoutes({ accounts }: CloudDesk, reports: DiagnosticReport[]): Route[] {
  function reportOf({ params }: ServiceRequest, accountId?: string): DiagnosticReport {
    const report = reports.find(({ id }) => id === params.id)
    if (report && (!accountId || report.accountId === accountId)) return report
    throw cloudRefusal(404, 'DIAGNOSTIC_REPORT_NOT_FOUND', 'There is no such report.')
  }

  return [
    {
      method: 'POST',
      path: '/v1/client-diagnostics/reports',
      step: 'report',
      answer(request) {
        const number = reports.length + 1
        const id = `report-${number}`
        reports.push({ id, accountId: accounts.of(request).id, announced: request.json, status: 'pending' })
        const report = { id, support_code: `HELP-${number}`, expires_at: new Date(Date.now() + REPORT_LIFE_MS).toISOString() }
        return {
          json: { report, upload_url: `${request.url.origin}/reports/${id}`, upload_headers: { 'content-type': 'application/zip' } },
        }
      },
    },
    {
      method: 'PUT',
      path: /^\/reports\/(?<id>[^/]+)$/,
      step: 'report-put',
      answer(request) {
        reportOf(request).archive = request.body
        return { status: 204 }
      },
    },
    {
      method: 'POST',
      path: /^\/v1\/client-diagnostics\/reports\/(?<id>[^/]+)\/complete$/,
      step: 'report-complete',
      answer(request) {
        const report = reportOf(request, accounts.of(request).id)
        const hash = report.archive && `sha256:${createHash('sha256').update(report.archive).digest('hex')}`
        if (!hash || hash !== report.announced.sha256) throw cloudRefusal(409, 'DIAGNOSTIC_UPLOAD_MISMATCH', 'This is not the archive.')
        report.status = 'complete'
        return { status: 204 }
      },
    },
    {
      method: 'DELETE',
      path: /^\/v1\/client-diagnostics\/reports\/(?<id>[^/]+)$/,
      step: 'report-delete',
      answer(request) {
        reportOf(request, accounts.of(request).id).status = 'withdrawn'
        return { status: 204 }
      },
    },
  ]
}

/** This service has nothing to announce. */
export const bannerRoute: Route = {
  method: 'GET',
  path: '/v1/client-banners/active',
  step: 'banners',
  answer: () => ({ json: { banners: [], next_refresh_at: null, server_time: new Date().toISOString() } }),
}
