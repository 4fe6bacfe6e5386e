import { execFile, execFileSync, spawn, spawnSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { build } from 'vite'

const isInstalled = (program: string) => spawnSync(program, ['--version']).status === 0
export const hasPodman = process.platform === 'linux' && process.getuid?.() === 0 && isInstalled('podman') && isInstalled('runc')

/** Stands in the titles of tests that need them, as the list of what was skipped shows these alone. */
export const withoutPodman = hasPodman ? '' : ' (not tried: that takes Podman, runc and root on Linux)'

/** Docker's program alone, without what runs containers for it. */
export const hasDockerProgram = isInstalled('docker')

/** What a space needs of this machine's own programs, with the libraries that they name. */
const makeImage = `
  set -e
  mkdir -p root/usr/bin root/usr/lib root/tmp root/proc root/dev root/sys root/root root/run && cd root && ln -s usr/bin bin
  for name in bash cat chmod cp curl env git head id ln ls mkdir mktemp mv node rm sed sh sleep sort timeout touch tr uname; do
    cp "$(readlink -f "$(command -v $name)")" usr/bin/$name
  done
  for library in $(for file in usr/bin/*; do ldd $file || true; done 2>/dev/null | grep -oE '/[^ ]+' | sort -u); do
    mkdir -p .$(dirname $library) && cp -L $library .$library
  done
  mkdir usr/lib/locale && cp -r /usr/lib/locale/C.* usr/lib/locale
  tar c . | podman import --change 'ENV PATH=/usr/bin' --change 'ENV HOME=/root' - space-test:1`

/** An engine with images and containers of its own, without a registry. `hasSocket`: there Docker's program finds it, which takes the same calls. */
export function openTestEngine({ hasSocket = false } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'morvalen-engine-'))
  const variables = { CONTAINERS_STORAGE_CONF: join(folder, 'storage.conf'), CONTAINERS_CONF: join(folder, 'containers.conf') }
  writeFileSync(variables.CONTAINERS_STORAGE_CONF, `[storage]\ndriver = "vfs"\ngraphroot = "${folder}/graph"\nrunroot = "${folder}/run"\n`)
  writeFileSync(
    variables.CONTAINERS_CONF,
    [
      '[containers]',
      'default_ulimits = ["nofile=1024:1024", "nproc=4096:4096"]',
      '[engine]',
      'runtime = "runc"',
      'cgroup_manager = "cgroupfs"',
      'events_logger = "file"',
    ].join('\n'),
  )
  const options = { cwd: folder, env: { ...process.env, ...variables }, stdio: 'pipe' as const }
  execFileSync('sh', ['-c', makeImage], options)
  const socket = `unix://${folder}/socket`
  const service = hasSocket ? spawn('podman', ['system', 'service', '--time', '0', socket], { ...options, stdio: 'ignore' }) : null
  return {
    variables: { ...variables, ...(hasSocket && { DOCKER_HOST: socket }), MORVALEN_SPACE_IMAGE: 'localhost/space-test:1' },
    /** The server runs in the same process, and has to answer meanwhile. */
    run: async (...args: string[]) => (await promisify(execFile)('podman', args, options)).stdout,
    close() {
      spawnSync('podman', ['rm', '--force', '--all', '--time', '0'], options)
      service?.kill()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

/** The programs as they are built, which is how they get into a space. */
export async function buildPrograms(outDir: string): Promise<string> {
  await build({
    configFile: false,
    logLevel: 'silent',
    ssr: { noExternal: true },
    build: {
      ssr: true,
      outDir,
      target: 'node20',
      copyPublicDir: false,
      rolldownOptions: {
        input: { agent: 'server/agent/main.ts', 'space-files': 'server/spaces/inside/space-files.ts' },
        output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
      },
    },
  })
  copyFileSync('server/processes/starter-process.js', join(outDir, 'starter-process.js'))
  return join(outDir, 'agent.js')
}
