import { request } from './method'

/** Two date-times as texts. */
export interface DiagnosticRange {
  rangeStart: string
  rangeEnd: string
}

export interface DiagnosticReport {
  reportId: string
  /** What the user tells support to name the report. */
  supportCode: string
  expiresAt: string
}

export const diagnostics = {
  upload: request<(range: DiagnosticRange) => Promise<DiagnosticReport>>(),
}
