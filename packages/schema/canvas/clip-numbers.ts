import { toRecord, toText } from '../record-reading'
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { getCanvasWindowMentionText, nodeCandidates } from './generation-inputs/index'
import { callNodesByPresentNames, readMentions } from './mentioned-names'
import { readNumberedTitle } from './numbered-title'
import { findScriptShot, findShotOfRow, isStoryboardGuideBoard, mapGeneratedScripts, readGuideBoardBinding } from './script-shots'

/**
 * Clips and guide boards that their user hasn't named have the numbers of their shots. One whose shot has left, and a copy, gives way to them:
 * no two clips have the same name.
 */
export function numberClips(document: CanvasDocument): CanvasDocument {
  const titles = listTitles(document.windows)
  if (titles.size === 0) return document
  const windows = document.windows.map((window) => withTitle(window, titles.get(window)))
  return { ...document, windows: renameInPrompts(windows, [...titles.keys()]) }
}

/** The new ones of those that get another. */
function listTitles(windows: readonly CanvasWindow[]): Map<CanvasWindow, string> {
  const scripts = mapGeneratedScripts(windows)
  const numbered = windows.flatMap((window) => {
    const given = scripts.size > 0 ? readNumberedTitle(window.title) : undefined
    const link = given && readShotLink(window)
    if (!link) return []
    const script = scripts.get(toText(link.scriptWindowId))
    const shot = findScriptShot(script, link.shotId, link.isMissing ? undefined : link.shotIndex)
    const title = given.withNumber((shot ?? findShotOfRow(script, link.shotId))?.index ?? given.number)
    return { window, title, scriptWindowId: shot && link.scriptWindowId }
  })

  // Each storyboard of a canvas has a first clip.
  const clips = new Map(numbered.map((node) => [`${toText(node.scriptWindowId)} ${node.title}`, node]))
  const ofShots = new Set([...clips.values()].filter(({ scriptWindowId }) => scriptWindowId !== undefined))
  const taken = new Set([...ofShots].map(({ title }) => title))
  const titles = new Map<CanvasWindow, string>()
  for (const node of numbered) {
    let { title } = node
    for (let count = 2; !ofShots.has(node) && taken.has(title); count += 1) title = `${node.title} (${count})`
    taken.add(title)
    if (title !== node.window.title) titles.set(node.window, title)
  }
  return titles
}

function readShotLink(window: CanvasWindow) {
  const data = toRecord(window.data)
  if (window.type === 'video-generation') {
    const { sourceScriptWindowId, sourceScriptShotId, sourceScriptShotIndex, sourceScriptShotMissing } = data
    return {
      ...{ scriptWindowId: sourceScriptWindowId, shotId: sourceScriptShotId, shotIndex: sourceScriptShotIndex },
      isMissing: Boolean(sourceScriptShotMissing),
    }
  }
  const binding = isStoryboardGuideBoard({ ...window, data }) ? readGuideBoardBinding(data) : undefined
  return binding && { ...binding, isMissing: Boolean(data.storyboardGuideSourceMissing) }
}

function withTitle(window: CanvasWindow, title: string | undefined): CanvasWindow {
  if (title === undefined) return window
  const { targetAsset } = window.data
  return { ...window, title, data: targetAsset ? { ...window.data, targetAsset: { ...toRecord(targetAsset), name: title } } : window.data }
}

/** Also where a prompt mentions them in words alone, as agents write it. */
function renameInPrompts(windows: CanvasWindow[], renamed: readonly CanvasWindow[]): CanvasWindow[] {
  const renamedIds = new Set<string | undefined>(renamed.map(({ id }) => id))
  const former = renamed.flatMap((node) => {
    const name = getCanvasWindowMentionText(node)
    return name ? { id: node.id, windowId: node.id, label: name.slice(1), source: 'video_node' as const } : []
  })
  return windows.map((window) => {
    const { prompt, promptSource } = toRecord(window.data)
    const text = toText(prompt)
    if (promptSource === 'script' || !text.includes('@')) return window
    const chips = readMentions(window)
    const mentions = chips.length > 0 ? chips : former.filter(({ id, label }) => id !== window.id && text.includes(`@${label}`))
    if (!mentions.some(({ windowId }) => renamedIds.has(windowId))) return window
    const options = nodeCandidates(windows).flatMap(({ sourceWindowId = '', mentionText }) => {
      const { id } = mentions.find(({ windowId }) => windowId === sourceWindowId) ?? { id: sourceWindowId }
      return mentionText ? { id, label: mentionText.slice(1) } : []
    })
    return callNodesByPresentNames(window, options, mentions)
  })
}
