export { errorCode, type FolderEntry, listEntries, lstatOrNull, pathExists } from './file-status'
export { firstFreePath, numberedName, safeSegment, uniquePath, withoutExtension } from './free-paths'
export {
  assertManifestRelativePath,
  assertSafeWorkspacePath,
  createPathCheck,
  ensureSafeWorkspaceDirectory,
  isInside,
  isManifestRelativePath,
  isPlainName,
  manifestPath,
  readManifestPath,
} from './path-guards'
