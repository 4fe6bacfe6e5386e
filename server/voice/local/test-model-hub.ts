import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { listeningModels, speakingModels } from '../../../src/contract/speech-models'
import { listeningModel, speakingModel, steppingModel } from './test-speech-models'

// For tests: a hub for speech models that answers like the real one, with models of a few kilobytes.

type Hub = {
  address: string
  /** By repository and name. */
  files: Map<string, Buffer>
  /** The ranges that were asked for; "" is the whole file. */
  asked: string[]
  /** Can answer a request for a file in place of the hub. True: it has. */
  answer: (request: IncomingMessage, response: ServerResponse, content: Buffer) => boolean | Promise<boolean>
  close(): void
}

/** All models for listening hear `text`; the voices know the words of it. */
export async function openModelHub(text: string): Promise<Hub> {
  const files = new Map<string, Buffer>()
  const words = text.toLowerCase().match(/[a-z]+/g) ?? []
  for (const { repository, files: names } of [...listeningModels, ...speakingModels]) {
    const listens = names.joiner ? steppingModel(text) : listeningModel(text)
    const contents: Record<string, Buffer> = names.lexicon ? speakingModel(words, names.voices !== undefined) : listens
    for (const [part, name] of Object.entries(names)) files.set(`${repository}/${name}`, contents[part]!)
  }

  const server = createServer(async (request, response) => {
    const path = request.url!.slice(1)
    const repository = /^api\/models\/(.+)\/tree\/main$/.exec(path)?.[1]
    if (repository) return void response.end(JSON.stringify(listFiles(files, repository)))
    const content = files.get(path.replace('/resolve/main', ''))
    if (!content) return void response.writeHead(404).end()
    const { range = '' } = request.headers
    hub.asked.push(range)
    if (await hub.answer(request, response, content)) return
    const start = Number(/\d+/.exec(range)?.[0] ?? 0)
    response.writeHead(start > 0 ? 206 : 200).end(content.subarray(start))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const hub: Hub = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    files,
    asked: [],
    answer: () => false,
    close: () => void server.close(),
  }
  return hub
}

/** Large files have a SHA-256, the others git's own hash. */
function listFiles(files: Map<string, Buffer>, repository: string) {
  const own = [...files].filter(([path]) => path.startsWith(`${repository}/`))
  return own.map(([path, content]) => {
    const isLarge = path.endsWith('.onnx')
    const blob = createHash('sha1').update(`blob ${content.length}\0`).update(content).digest('hex')
    const lfs = { oid: createHash('sha256').update(content).digest('hex'), size: content.length }
    return {
      type: 'file',
      path: path.slice(repository.length + 1),
      size: content.length,
      oid: isLarge ? '0'.repeat(40) : blob,
      ...(isLarge && { lfs }),
    }
  })
}
