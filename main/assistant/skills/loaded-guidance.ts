import type { JsonRecord } from '#schema/record-reading'
import { fingerprint } from '../../db'
import type { StudioHarness } from '../harness/studio-harness'
import { guideToolNames, type StudioToolDiscovery } from '../tools/tool-discovery'
import { isModuleDocument, type PreloadedDocument } from './assistant-skills'

/** Journals that the model has been shown a document of the guide. A module brings the tools that it names along. */
export function noteGuidance(
  harness: StudioHarness,
  discovery: StudioToolDiscovery,
  document: PreloadedDocument,
  source: 'preloaded' | 'tool',
): void {
  const { journal, state } = harness
  const { path, section, text } = document
  const { version, digest } = state.skillSnapshot ?? {}
  const { requestId } = harness.run()
  journal.append('skill.loaded', {
    requestId,
    path,
    section,
    version,
    digest,
    contentHash: fingerprint(text),
    evidenceId: journal.put(document),
    source,
  })
  if (isModuleDocument(path)) discovery.activate(guideToolNames(text))
}

/** A conversation keeps to the guide that it began with. */
export function noteGuideRead(harness: StudioHarness, discovery: StudioToolDiscovery, { path, text, digest }: JsonRecord): void {
  const snapshot = harness.state.skillSnapshot
  if (typeof path !== 'string' || typeof text !== 'string' || !snapshot || digest !== snapshot.digest)
    throw new Error('AGENT_SKILL_UPDATED')
  noteGuidance(harness, discovery, { path, text }, 'tool')
  if (!snapshot.documents.includes(path)) snapshot.documents.push(path)
}
