import { createStore, useStore } from 'zustand'
import { useEditorState } from '../../workbench/editor/editor-context'

/** The preparations that are alive in this page. A stored "processing" that isn't among them was cut off by a reload. */
const preparations = createStore<ReadonlySet<string>>(() => new Set())

const keyOf = (projectId: string, scriptWindowId: string) => JSON.stringify([projectId, scriptWindowId])

/** False while another preparation of the node runs. */
export function beginScriptAssetPreparation(projectId: string, scriptWindowId: string): boolean {
  if (isScriptAssetPreparationActive(projectId, scriptWindowId)) return false
  preparations.setState((keys) => new Set(keys).add(keyOf(projectId, scriptWindowId)), true)
  return true
}

export function endScriptAssetPreparation(projectId: string, scriptWindowId: string): void {
  preparations.setState((keys) => new Set([...keys].filter((key) => key !== keyOf(projectId, scriptWindowId))), true)
}

export function isScriptAssetPreparationActive(projectId: string, scriptWindowId: string): boolean {
  return preparations.getState().has(keyOf(projectId, scriptWindowId))
}

export function useScriptAssetPreparationActive(scriptWindowId: string): boolean {
  const projectId = useEditorState(({ project }) => project.id)
  return useStore(preparations, (keys) => keys.has(keyOf(projectId, scriptWindowId)))
}

/** Another value whenever a preparation begins or ends. */
export const useScriptAssetPreparations = (): unknown => useStore(preparations)
