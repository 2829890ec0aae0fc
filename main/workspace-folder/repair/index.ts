export { hasFinishedSilentRepair } from './repair-completion'
export { isolateLocalScope } from './scope-isolation'
export { type RepairHost, runSilentUpgradeRepair } from './silent-upgrade-repair'
