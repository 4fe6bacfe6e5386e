/*
 * Keeps a small set of JSON values for each extension in a `values.json` inside that extension's
 * folder. A request first gets the opened file of its folder from a shared map. It then either
 * reads the file's current value or hands `change` a function that builds the next one, and a
 * write is measured there against the limits.
 */
import { join } from 'node:path'
import type { z } from 'zod'
import { extensionLimits, type StorageAnswer, type StorageRequest } from '../../src/contract/extensions'
import { isRecord } from '../../src/lib/is-record'
import { HttpFailure } from '../http/failure'
import { JsonFile } from '../storage/json-file'

type Values = Record<string, z.core.util.JSONType>

/** What extensions keep on the server, by the folder of each. */
export class KeptValues {
  /**
   * Holds promises, not opened files, so that requests which arrive while a file is still being
   * opened share one `JsonFile`.
   */
  readonly #files = new Map<string, Promise<JsonFile<Values>>>()

  async run(folder: string, request: StorageRequest): Promise<StorageAnswer> {
    const { op } = request
    const file = await this.#open(folder)
    if (op === 'keys') return { storage: true, op, keys: Object.keys(file.value).sort() }
    const { key } = request
    if (op === 'get')
      return Object.hasOwn(file.value, key)
        ? { storage: true, op, found: true, value: file.value[key] }
        : { storage: true, op, found: false }
    await file.change((values) => {
      // The computed key makes even "__proto__" an entry of its own, where a plain assignment
      // would set the prototype.
      const { [key]: _former, ...others } = values
      return op === 'delete' ? others : withinLimits({ ...others, [key]: request.value }, key)
    })
    return { storage: true, op }
  }

  forget(folder: string): void {
    this.#files.delete(folder)
  }

  #open(folder: string): Promise<JsonFile<Values>> {
    const known = this.#files.get(folder) ?? JsonFile.open<Values>(join(folder, 'values.json'), {}, readValues)
    this.#files.set(folder, known)
    // A failed opening leaves the map, so that the next request tries again. The caller still gets
    // the error through `known`.
    known.catch(() => this.#files.delete(folder))
    return known
  }
}

/** Not through a schema of a record: that leaves out the key "__proto__". */
function readValues(raw: unknown): Values {
  if (!isRecord(raw)) throw new Error('These are no values.')
  return raw as Values
}

/**
 * Sizes are bytes of JSON, so quotes count: "é" takes 4. Exactly the limit still passes.
 */
function withinLimits(values: Values, key: string): Values {
  const size = (value: unknown) => Buffer.byteLength(JSON.stringify(value))
  if (size(values[key]) > extensionLimits.storedValue) throw tooMuch('A value may have at most 64 KB.')
  if (Object.keys(values).length > extensionLimits.storedKeys) throw tooMuch('An extension may keep at most 1000 values.')
  if (size(values) > extensionLimits.storage) throw tooMuch('An extension may keep at most 1 MB.')
  return values
}

function tooMuch(sentence: string): HttpFailure {
  return new HttpFailure(413, sentence, { code: 'HOST_REJECTED' })
}
