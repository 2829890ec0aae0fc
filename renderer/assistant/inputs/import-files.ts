/*
 * Brings files into the assistant's draft, either from a given list or from whatever the runtime
 * returns when it gets none. importFiles raises the dock's importing flag, turns each given file
 * into a path or its bytes, and appends the attachments that come back. Failures of the whole
 * import and of single files both end as translated text in importError.
 */
import type { AssistantImportFile } from '#schema/records/assistant-inputs'
import { ASSISTANT_ATTACHMENT_LIMIT, ASSISTANT_FILE_MAX_BYTES } from '#schema/records/assistant-limits'
import type { Translate } from '../../foundation/texts/i18n'
import { readFilePath } from '../../library/asset-files/stored-asset-files'
import { agentRuntime, readAgentCode } from '../agent-runtime'
import type { DockStore } from '../dock/dock-state'
import { withDefaultRange } from './input-draft'

/**
 * A code that isn't listed here gets importError from the function below.
 */
const ERROR_NAMES: Record<string, 'formatError' | 'sizeError' | 'parseError' | 'unavailableError'> = {
  AGENT_INPUT_FORMAT: 'formatError',
  AGENT_INPUT_TOO_LARGE: 'sizeError',
  AGENT_INPUT_PARSE: 'parseError',
  AGENT_INPUT_UNAVAILABLE: 'unavailableError',
}

const assistantInputError = (failure: unknown) => `assistantRuntime.inputs.${ERROR_NAMES[readAgentCode(failure)] ?? 'importError'}` as const

/** Attaches files to the draft; without any, the user chooses them. It never rejects, and does nothing while an import runs. */
export async function importFiles(dock: DockStore, projectId: string, t: Translate, files?: readonly File[]): Promise<void> {
  const { importing, inputDraft } = dock.getState()
  if (importing) return
  dock.setState({ importing: true, importError: '' })
  const room = ASSISTANT_ATTACHMENT_LIMIT - inputDraft.attachments.length
  try {
    // Checked before toEntry runs, so a file that is too large never gets read into memory. If the
    // limit is 8 and the draft holds 6, room is 2, and three files are refused together.
    if (files && (files.length > room || files.some(({ size }) => size > ASSISTANT_FILE_MAX_BYTES)))
      throw new Error('AGENT_INPUT_TOO_LARGE')
    const runtime = agentRuntime()
    const results = await (files ? runtime.importFiles(projectId, await Promise.all(files.map(toEntry))) : runtime.importFiles(projectId))
    const added = results.flatMap(({ attachment }) => (attachment ? [withDefaultRange(attachment)] : []))
    // How many files the user chose is known only now. Too many are refused as a whole, with the
    // draft left as it was.
    if (added.length > room) throw new Error('AGENT_INPUT_TOO_LARGE')
    // Built on the latest draft, since mentions may have changed during the wait. Files that
    // failed get one line each, beside those that were added.
    dock.setState(({ inputDraft: latest }) => ({
      inputDraft: { ...latest, attachments: [...latest.attachments, ...added] },
      importError: results.flatMap(({ name, error }) => (error ? [`${name}: ${t(assistantInputError(error))}`] : [])).join('\n'),
    }))
  } catch (failure) {
    dock.setState({ importError: t(assistantInputError(failure)) })
  } finally {
    dock.setState({ importing: false })
  }
}

/** Only what lies nowhere on the disk is read into memory. */
async function toEntry(file: File): Promise<AssistantImportFile> {
  const path = await readFilePath(file)
  return path ? { name: file.name, path } : { name: file.name, bytes: new Uint8Array(await file.arrayBuffer()) }
}
