import type { JsonRecord } from '../record-reading'

export interface SkillPackage {
  id: string
  version: string
  manifest: JsonRecord
  source: string | null
  enabled: boolean
  installedAt: string
  updatedAt: string
}

export interface SkillPackageInput {
  manifest: JsonRecord & { id: string; version: string }
  source?: string | null
  enabled?: boolean
}

export type SkillRunVariant = 'baseline' | 'skill'
export type SkillRunOutcome = 'completed' | 'degraded' | 'failed' | 'canceled'
export type SkillRunStatus = 'running' | SkillRunOutcome

export interface SkillQualityGateDefinition {
  gateId: string
  label: string
}

export interface SkillQualityGate extends SkillQualityGateDefinition {
  required: boolean
  /** "pending" until checked, "passed" when it passed; other texts come from the agent. */
  status: string
  evidence?: string
  checkedAt?: string
}

export interface SkillDegradation {
  code: string
  message: string
  phase?: string
  resolved: boolean
  createdAt: string
  resolvedAt?: string
}

/** What an outside agent did for a project, as the agent reports it. */
export interface SkillRun {
  id: string
  skillId: string
  skillVersion: string
  workspaceId: string
  projectId: string
  episodeId?: string
  sessionId?: string
  abTestId?: string
  variant: SkillRunVariant
  status: SkillRunStatus
  input: JsonRecord
  output?: JsonRecord
  loadedModules: { moduleId: string; loadedAt: string }[]
  qualityGates: SkillQualityGate[]
  degradations: SkillDegradation[]
  notes: string[]
  createdAt: string
  updatedAt: string
  completedAt?: string
}

export interface SkillRunInput {
  skillId: string
  skillVersion: string
  projectId: string
  episodeId?: string
  sessionId?: string
  abTestId?: string
  variant?: SkillRunVariant
  input?: JsonRecord
  loadedModules?: string[]
  requiredQualityGates?: SkillQualityGateDefinition[]
}

export interface SkillRunUpdate {
  moduleId?: string
  qualityGate?: Omit<SkillQualityGate, 'checkedAt'>
  degradation?: Pick<SkillDegradation, 'code' | 'message' | 'phase'>
  resolveDegradationCode?: string
  note?: string
  output?: JsonRecord
}

export interface SkillAbMetric {
  id: string
  label: string
  weight: number
  minScore: number
  maxScore: number
}

export interface SkillAbScore {
  variant: SkillRunVariant
  metricScores: Record<string, number>
  /** 0 to 100. */
  weightedScore: number
  evidence?: string
  scoredAt: string
}

export type SkillAbTestClosure = 'blocked' | 'failed' | 'canceled'

/** The same frozen input, worked on with and without the skill. */
export interface SkillAbTest {
  id: string
  workspaceId: string
  projectId: string
  episodeId?: string
  title: string
  skillId: string
  skillVersion: string
  input: JsonRecord
  metrics: SkillAbMetric[]
  baselineRunId: string
  skillRunId: string
  scores: SkillAbScore[]
  status: 'running' | 'completed' | SkillAbTestClosure
  statusReason?: string
  createdAt: string
  updatedAt: string
  completedAt?: string
}

export interface SkillAbTestInput {
  projectId: string
  episodeId?: string
  title: string
  skillId: string
  skillVersion: string
  input: JsonRecord
  metrics: SkillAbMetric[]
  requiredQualityGates?: SkillQualityGateDefinition[]
}
