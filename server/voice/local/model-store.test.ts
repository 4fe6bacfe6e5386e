/*
 * Downloads a model with a real ModelStore from a hub that is opened for each test, into a
 * temporary folder of its own. A test disturbs the transfer by setting `hub.answer`, which returns
 * true when it has dealt with the request itself and false to leave it to the hub. What counts
 * afterwards is the state the store reports, the files on disk and the ranges the hub was asked
 * for.
 */
import { mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { listeningModels } from '../../../src/contract/speech-models'
import { ModelStore } from './model-store'
import { openModelHub } from './test-model-hub'

const [model] = listeningModels
const encoder = `${model.repository}/${model.files.encoder}`
let folder: string
let hub: Awaited<ReturnType<typeof openModelHub>>
let store: ModelStore

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'morvalen-models-'))
  hub = await openModelHub('Good morning.')
  store = new ModelStore(folder, hub.address, { info() {}, warn() {} })
})
afterEach(async () => {
  hub.close()
  await rm(folder, { recursive: true, force: true })
})

function download(): Promise<void> {
  return store.waitFor(model, () => {}, new AbortController().signal)
}

/**
 * The folder may hold the model's id and nothing else, so a leftover `.part` folder or `.stopped`
 * mark fails here too.
 */
async function expectInstalled(): Promise<void> {
  expect(store.stateOf(model)).toEqual({ id: model.id, installed: true, downloading: false })
  expect(await readdir(folder)).toEqual([model.id])
  for (const [part, path] of Object.entries(store.pathsOf(model))) {
    expect(await readFile(path)).toEqual(hub.files.get(`${model.repository}/${model.files[part]}`))
  }
}

it('goes on where the connection has broken', async () => {
  // The first request leaves 100 bytes, the second asks from 100 and leaves 200, and the third is
  // no longer cut. Each try brings something, so the store's count of failures in a row never
  // grows past one.
  let cuts = 2
  hub.answer = (request, response, content) => {
    if (!request.url!.endsWith('decoder.int8.onnx') || cuts-- <= 0) return false
    // "bytes=100-" gives 100, and a request without a range gives 0. The status has to match,
    // because the store appends only after a 206 and otherwise writes the file from its start.
    const start = Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0)
    response.writeHead(start > 0 ? 206 : 200)
    response.write(content.subarray(start, start + 100))
    const part = join(folder, `${model.id}.part`, model.files.decoder!)
    // What has not been read yet would be lost with the connection.
    void vi.waitFor(async () => expect((await stat(part)).size).toBe(start + 100), 10_000).finally(() => response.destroy())
    return true
  }
  await download()
  expect(hub.asked).toContain('bytes=100-')
  await expectInstalled()
})

it('begins anew where a file cannot be continued, or has changed meanwhile', async () => {
  // Only the first answer is stale. If its 100 bytes reached the disk, the next try appends to
  // them, the hash does not match, and the file is deleted and fetched whole. That is not reported
  // as damage, because the file came from two tries.
  let isFirst = true
  hub.answer = (request, response, content) => {
    if (!request.url!.includes('encoder')) return false
    if (!isFirst) return false
    isFirst = false
    response.writeHead(200)
    response.write(Buffer.alloc(100, 'old'), () => response.destroy())
    return content.length > 0
  }
  await download()
  await expectInstalled()
})

it.each<[string, () => void, string]>([
  [
    'a damaged file',
    () => void (hub.answer = (_, response, content) => (response.end(Buffer.alloc(content.length)), true)),
    'The speech model arrived damaged. Try the download again.',
  ],
  [
    'more than was announced',
    () => void (hub.answer = (_, response, content) => (response.end(Buffer.alloc(content.length + 1)), true)),
    'The speech model arrived damaged. Try the download again.',
  ],
  [
    'a refusal',
    () => void (hub.answer = (_, response) => (response.writeHead(403).end(), true)),
    'The hub for speech models refuses the download (403).',
  ],
  ['a file that is gone', () => void hub.files.delete(encoder), 'This model is no longer offered. Choose another one.'],
])('never takes %s for the model', async (_, spoil, sentence) => {
  spoil()
  await expect(download()).rejects.toThrow(sentence)
  // Not toEqual: the refusal, for one, comes after the `.part` folder was made, so the state also
  // has isBegun.
  expect(store.stateOf(model)).toMatchObject({ installed: false, downloading: false, downloadError: sentence })
  expect(await readdir(folder)).not.toContain(model.id)
})

it('keeps what has arrived when a download is stopped, and goes on only when the user wants it', async () => {
  hub.answer = (request, response, content) => {
    // Only a request without a range is held open after 100 bytes. One that continues a file gets
    // the rest, which lets the last download finish.
    if (!request.url!.endsWith(model.files.encoder!) || request.headers.range) return false
    response.writeHead(200).write(content.subarray(0, 100))
    return true
  }
  const stop = async () => {
    store.startDownload(model)
    // The expectation is attached before the stop, so the rejection finds a handler.
    const waiting = expect(download()).rejects.toThrow('The download of the speech model was stopped.')
    const part = join(folder, `${model.id}.part`, model.files.encoder!)
    // The bytes must be on disk before the stop, or the later request could not ask from 100.
    await vi.waitFor(async () => expect((await stat(part)).size).toBe(100), 10_000)
    expect(await store.stopDownload(model)).toBe(true)
    await waiting
    expect(store.stateOf(model)).toEqual({ id: model.id, installed: false, downloading: false, isBegun: true })
  }
  await stop()
  // Without this the second stop would continue at byte 100 and never be held open. The `.stopped`
  // mark outlives the removal, but does not show in the state.
  await store.remove(model)
  expect(store.stateOf(model)).toEqual({ id: model.id, installed: false, downloading: false })
  await stop()
  // The dictation that has waited for it asks again, here of a server that was started anew.
  store = new ModelStore(folder, hub.address, { info() {}, warn() {} })
  // A new store knows no downloads or failures, so only the mark on disk keeps waitFor from
  // starting one.
  await expect(download()).rejects.toThrow('The download of the speech model was stopped.')
  store.startDownload(model)
  await download()
  expect(hub.asked).toContain('bytes=100-')
  await expectInstalled()
})
