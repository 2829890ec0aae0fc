/*
 * Prepares, launches the studio and ends with its exit code, or 1 without one.
 */
import { launchStudio } from './launch.mjs'
import { preparePackages, prepareProgram } from './prepare.mjs'

preparePackages()
prepareProgram()
const studio = launchStudio()
studio.on('close', (code) => {
  process.exitCode = code ?? 1
})
