// Each folder is checked with the globals that exist where its code runs.
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'

const projects = ['packages/schema', 'packages/interface-rules', 'main', 'renderer', 'e2e'].filter((folder) =>
  existsSync(`${folder}/tsconfig.json`),
)
const codes = await Promise.all(
  projects.map(
    (folder) =>
      new Promise((resolve) =>
        spawn('npx', ['tsc', '-p', folder], { stdio: 'inherit', shell: process.platform === 'win32' }).on('close', resolve),
      ),
  ),
)
process.exitCode = codes.some((code) => code !== 0) ? 1 : 0
