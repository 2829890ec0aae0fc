import { cpSync } from 'node:fs'

/** Without a filter, Node.js on Windows ends the process when the path has letters like ü. */
export function copyFolder(source, target, options = {}) {
  cpSync(source, target, { ...options, recursive: true, filter: () => true })
}
