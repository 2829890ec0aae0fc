import { spawn } from 'node:child_process'
import { preparePackages, prepareProgram } from './prepare.mjs'

preparePackages()
prepareProgram()
const studio = spawn(process.execPath, ['--enable-source-maps', 'dist/main/main.js', ...process.argv.slice(2)], { stdio: 'inherit' })
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => studio.kill(signal))
studio.on('close', (code) => {
  process.exitCode = code ?? 1
})
