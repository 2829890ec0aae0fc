import { findProgram } from './find-program'

const LINUX_INSTALLERS = [
  ['apt-get', 'sudo apt install'],
  ['dnf', 'sudo dnf install'],
  ['pacman', 'sudo pacman -S'],
  ['zypper', 'sudo zypper install'],
] as const

/** The command that installs a package on this machine, to be shown to the user. */
export function installCommand(packageName: string): string {
  if (process.platform === 'darwin') return `brew install ${packageName}`
  if (process.platform === 'win32') return `winget install ${packageName}`
  const installer = LINUX_INSTALLERS.find(([program]) => findProgram(program))
  return `${installer?.[1] ?? 'sudo apt install'} ${packageName}`
}
