export { endProgram, startProgram } from './child-program'
export { findFfmpeg } from './find-ffmpeg'
export { BROWSER, findNeeded, findProgram, installCommand } from './find-program.mjs'
export { type ProgramResult, runProgram } from './run-program'
