// Every check of the project: types, lint, format, then the tests, the last of them on the real program in a real window.
import { spawn } from 'node:child_process'
import { findProgram } from './programs.mjs'
import { preparePackages, prepareProgram, spawnArguments } from './prepare.mjs'
import { runTests } from './run-tests.mjs'

preparePackages({ tests: true })
const checks = await Promise.all([
  check('types', 'node', ['scripts/check-types.mjs']),
  check('lint', 'npx', ['oxlint', '--type-aware', '--quiet']),
  check('format', 'npx', ['biome', 'format', '--reporter=summary', '.']),
])
if (checks.includes(false)) process.exit(1)
prepareProgram()
const display = process.platform === 'linux' && [findProgram({ commands: ['xvfb-run'], places: [] }), '-a', '-s', '-screen 0 1600x1000x24']
process.exitCode = await runTests(process.argv.slice(2), { launcher: display || [] })
if (process.platform !== 'linux') console.log('The journeys through the real program (e2e) were left out: they run on Linux only.')

function check(name, command, args) {
  return new Promise((resolve) => {
    const child = spawn(...spawnArguments(command, args, { stdio: ['ignore', 'pipe', 'pipe'] }))
    let output = ''
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => (output += data))
    child.on('close', (code) => {
      console.log(code === 0 ? `${name}: fine` : `${name}: failed\n${output}`)
      resolve(code === 0)
    })
  })
}
