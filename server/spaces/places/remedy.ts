import type { PlaceRemedy } from '../../../src/contract/spaces'
import { findProgram } from '../../processes/find-program'

const installers = {
  'apt-get': 'sudo apt-get install podman',
  dnf: 'sudo dnf install podman',
  pacman: 'sudo pacman -S podman',
  zypper: 'sudo zypper install podman',
  apk: 'sudo apk add podman',
  brew: 'brew install podman && podman machine init && podman machine start',
}

/** For all systems. */
const installationPage = 'https://podman.io/docs/installation'

/** What the user can do about an engine that is missing, or doesn't answer. Null: that is another matter on each machine. */
export function findRemedy(): PlaceRemedy | null {
  if (findProgram('docker')) return process.platform === 'linux' ? { kind: 'start', command: 'sudo systemctl start docker' } : null
  if (findProgram('podman')) return process.platform === 'linux' ? null : { kind: 'start', command: 'podman machine start' }
  const installer = Object.entries(installers).find(([program]) => findProgram(program))
  return installer ? { kind: 'install', command: installer[1] } : { kind: 'page', url: installationPage }
}
