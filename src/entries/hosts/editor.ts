import { z } from 'zod'
import { writeHostGlobal } from '../../runtime/host-globals'
import { answerHostCall, type HostControls, hostControls, onHostEvent, readHostState, writeHostState } from './test-controls'

// Stands in for an editor that shows the page in a web view. The folders of its workspace are those of `workspaceFolders`, which a test
// prepares; the file that is open in it comes with the event "activeEditor". Calls are noted as "editor.openFile".

export type EditorControls = HostControls

type Folder = { name: string; path: string }
const readFolders = () => readHostState<Folder[]>('workspaceFolders') ?? []

export function installHost(): void {
  const workspaceFolders = readFolders()
  writeHostGlobal('__VSCODE_CONFIG__', { extensionVersion: 'stand-in', workspaceFolder: workspaceFolders[0]?.path, workspaceFolders })
  writeHostGlobal('__MORVALEN_EDITOR_HOST__', {
    vscode: {
      openExternalUrl: method('vscode.openExternalUrl', [z.url()], () => {}),
      addWorkspaceFolder: method('vscode.addWorkspaceFolder', [z.string().min(1)], ([path]) => {
        writeHostState('workspaceFolders', [...readFolders(), { name: '', path }])
        return readFolders()
      }),
      executeCommand: method('vscode.executeCommand', [z.literal('morvalen.openSessionInEditor'), z.string().min(1), z.string()], () => {}),
      onActiveEditorChanged(listener: (file: unknown) => void) {
        listener(null)
        return onHostEvent('activeEditor', listener)
      },
    },
    editor: {
      openFile: method('editor.openFile', [z.string().min(1), z.int().optional(), z.int().optional()], () => {}),
      openDiff: method('editor.openDiff', [z.literal(''), z.string().min(1), z.string(), diffPlace], () => {}),
      saveImage: method('editor.saveImage', [z.strictObject({ fileName: z.string(), dataUrl: z.string() })], () => ({ saved: true })),
    },
  })
  Object.assign(window, { __morvalenHost: hostControls satisfies EditorControls })
}

const diffPlace = z.strictObject({ line: z.int().optional(), patch: z.string() })

/** Notes the arguments as a list, and refuses those that the editor doesn't know. */
function method<const Shape extends readonly [z.ZodType, ...z.ZodType[]], Answer>(
  name: string,
  shape: Shape,
  run: (args: z.output<z.ZodTuple<Shape, null>>) => Answer,
) {
  return (...args: unknown[]) => answerHostCall(name, args, () => run(z.tuple(shape).parse(args)))
}
