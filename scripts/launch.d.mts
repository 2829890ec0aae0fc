import type { ChildProcess } from 'node:child_process'

export function launchStudio(env?: NodeJS.ProcessEnv): ChildProcess
export function passSignals(program: Pick<ChildProcess, 'kill'>): void
