import { join } from 'node:path'
import { type ProgramResult, runProgram } from './run-program'

/** Of Windows itself, so it is on every machine. What it writes is read as it was meant, in any language. */
export function runPowerShell(script: string, options?: Parameters<typeof runProgram>[2]): Promise<ProgramResult> {
  const program = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
  const command = Buffer.from(`[Console]::OutputEncoding = [Text.Encoding]::UTF8\n${script}`, 'utf16le').toString('base64')
  return runProgram(program, ['-NoProfile', '-STA', '-EncodedCommand', command], options)
}
