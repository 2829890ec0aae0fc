// Starts the built studio in place of the command that was typed, and passes on what ends that command.
import { spawn } from 'node:child_process'

export function launchStudio(env = process.env) {
  const studio = spawn(process.execPath, ['--enable-source-maps', 'dist/main/main.js', ...process.argv.slice(2)], { stdio: 'inherit', env })
  passSignals(studio)
  return studio
}

export function passSignals(program) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      // The console of Windows has told the program itself, which is now saving; there, a signal from here would kill it.
      if (process.platform !== 'win32') program.kill(signal)
    })
  }
}
