/*
 * Lets `RelayKeys` admit connections while every write that would make a file longer fails, then
 * opens the folder again to see whether the same hellos are refused.
 */
import { randomBytes } from 'node:crypto'
import { type FileHandle, mkdtemp, open, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { RelayKeys } from './relay-keys'

const random = () => randomBytes(32).toString('base64url')

test('a full disk keeps no device out, and lets no recording in', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-relay-keys-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const hellos = Array.from({ length: 3 }, () => [{ x: random() }, random()] as const)
  const admitAll = (keys: RelayKeys) => Promise.all(hellos.map((hello) => keys.admit(...hello)))
  const keys = await RelayKeys.open(folder)
  // While there is still room, this one writes the reserve of 1024 marks and uses the first. The
  // three hellos below fit into the 1023 left.
  await keys.admit({ x: random() }, random())

  const file = await open(join(folder, 'relay-connections'))
  // `RelayKeys` opens handles of its own, so the spy has to sit on the prototype they share.
  const handles = Object.getPrototypeOf(file) as FileHandle
  await file.close()
  const write = handles.write as (...args: unknown[]) => Promise<unknown>
  const full = vi.spyOn(handles, 'write').mockImplementation(async function grow(this: FileHandle, ...args: unknown[]) {
    const [, , length, position] = args as [unknown, unknown, number, number | undefined]
    const { size } = await this.stat()
    if (position === undefined || position + length > size) throw Object.assign(new Error('No room'), { code: 'ENOSPC' })
    return write.apply(this, args)
  } as never)
  onTestFinished(() => full.mockRestore())

  expect(await admitAll(keys)).toEqual([true, true, true])
  // A new instance knows only what the file holds, so these refusals show that the marks were
  // written.
  expect(await admitAll(await RelayKeys.open(folder))).toEqual([false, false, false])
})
