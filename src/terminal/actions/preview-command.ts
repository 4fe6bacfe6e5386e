import { z } from 'zod'
import type { ProjectSetup } from '../../contract/project-setup'
import { getRuntimeApis } from '../../runtime/apis'
import { readProjectSetup } from '../../sessions/projects/project-setup'
import type { ActionPlace } from './action-place'
import { probeUrlReachable } from './probe-url'

/** What shows the project in a browser. `actionId`: the user has an action for it. */
export type PreviewCommand = { name: string; command: string; actionId?: string; openUrl?: string }

type ReadText = (name: string) => Promise<string>

const packageSchema = z.object({ packageManager: z.string().catch(''), scripts: z.record(z.string(), z.string()).catch({}) })
const previewScripts = ['dev', 'start', 'serve', 'preview', 'develop']
const lockFiles = {
  'bun.lock': 'bun',
  'bun.lockb': 'bun',
  'pnpm-lock.yaml': 'pnpm',
  'yarn.lock': 'yarn',
  'package-lock.json': 'npm',
} as const
const runners = { bun: 'bun run --shell=bun', pnpm: 'pnpm run', yarn: 'yarn', npm: 'npm run' }
type PackageManager = keyof typeof runners

async function findPackageManager(named: string, read: ReadText): Promise<PackageManager> {
  const asked = (['bun', 'pnpm', 'yarn', 'npm'] as const).find((name) => named.toLowerCase().startsWith(`${name}@`))
  if (asked) return asked
  for (const [file, manager] of Object.entries(lockFiles)) if ((await read(file)).trim()) return manager
  return 'npm'
}

function readPackage(text: string) {
  try {
    return packageSchema.safeParse(JSON.parse(text)).data
  } catch {
    return undefined
  }
}

/** `findPort`: one that nobody uses. */
export async function choosePreviewCommand(
  actions: ProjectSetup['projectActions'],
  read: ReadText,
  findPort: () => Promise<number>,
): Promise<PreviewCommand | null> {
  const action = actions.find(({ openUrl }) => openUrl)
  if (action) return { name: action.name, command: action.command, actionId: action.id, openUrl: action.openUrl }
  const manifest = readPackage(await read('package.json'))
  const script = previewScripts.find((name) => manifest?.scripts[name])
  if (manifest && script) {
    const command = `${runners[await findPackageManager(manifest.packageManager, read)]} ${script}`
    return { name: command, command }
  }
  if (!(await read('index.html')).trim()) return null
  const port = await findPort()
  return { name: 'python3 -m http.server', command: servePages(port), openUrl: `http://127.0.0.1:${port}/` }
}

/**
 * What `python3 -m http.server` does, but browsers ask for each file again: left to guess, they would go on for hours with the styles and
 * pictures from before an edit. Without the address everybody in the network could read the folder. Without `-I` a file of it named
 * "http.py" would run instead. Every shell must take it as it is: no dollar, exclamation mark, backslash or other double quote.
 */
function servePages(port: number): string {
  const program = [
    'import http.server as s',
    'H=s.SimpleHTTPRequestHandler',
    'end=H.end_headers',
    "H.end_headers=lambda h:h.send_header('Cache-Control','no-cache') or end(h)",
    `s.test(H,port=${port},bind='127.0.0.1')`,
  ]
  return `python3 -I -c "${program.join('; ')}"`
}

async function findFreePort(directory: string): Promise<number> {
  let port = 8000
  while (port < 8020 && (await probeUrlReachable(`http://127.0.0.1:${port}/`, { directory }))) port += 1
  return port
}

export async function findPreviewCommand({ project, directory }: ActionPlace): Promise<PreviewCommand | null> {
  const read: ReadText = async (name) => {
    const file = await getRuntimeApis()
      ?.files?.readFile?.(`${directory}/${name}`, { directory, optional: true })
      .catch(() => null)
    return file?.content ?? ''
  }
  const { projectActions } = await readProjectSetup(project)
  return choosePreviewCommand(projectActions, read, () => findFreePort(directory))
}
